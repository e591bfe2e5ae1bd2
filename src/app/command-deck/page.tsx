/*
 * Serves the command deck at `/command-deck`, without passing it any props.
 */
import { CommandDeckPage } from '@/src/components/command-deck/deck-page';

export default function CommandDeckRoute() {
  return <CommandDeckPage />;
}
