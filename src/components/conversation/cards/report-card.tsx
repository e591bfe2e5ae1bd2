'use client';

import { ChartColumn } from 'lucide-react';
import { cardFlag, cardRecord, cardRecords, cardText } from './card-data.pure';
import { GenUICard, GenUICardHeader, OwnActions, ownActions } from './card-kit';
import { DataSection, readSection } from './report-sections';
import { type GenUICardProps, isInteractive } from './types';

/**
 * Sections are read with the field list that report-sections exports, so what arrives here fits
 * the type DataSection expects.
 */
const readCard = cardRecord({
  title: cardText,
  description: cardText,
  sections: cardRecords(readSection),
  actions: ownActions,
  wait_for_action: cardFlag,
});

/** What an agent found out, in tables, figures and lists, with what it could do next. */
export function GenUIReportCard({ data, state, stepStatus, onAction }: GenUICardProps) {
  // The actions show only if there are some, the agent waits and the card can still be answered.
  // Once state is set, the card is marked as answered and its sections stay readable.
  const { title, description, sections, actions, wait_for_action: waits } = readCard(data);
  return (
    <GenUICard aria-label={title} answered={state !== null}>
      <GenUICardHeader icon={<ChartColumn />} title={title} description={description} />
      {sections.map((section) => (
        <DataSection key={section.at} section={section} />
      ))}
      {actions.length > 0 && waits && isInteractive({ state, stepStatus }) ? (
        <OwnActions actions={actions} onAction={onAction} />
      ) : null}
    </GenUICard>
  );
}
