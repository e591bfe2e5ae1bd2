'use client';

import { useEffect, useMemo, useState } from 'react';
import { toast } from 'sonner';
import { useTaskActions } from '@/src/components/tasks/use-task-actions';
import { useBoardTasks } from '@/src/components/tasks/use-task-records';
import { boardOf } from './board.pure';

/** The project's tasks by column. A moved card stands in its new place at once, and goes back if that is refused. */
export function useBoard(projectId: string) {
  const { tasks, earlier, ...state } = useBoardTasks(projectId);
  const { moveTask } = useTaskActions();
  const [moves, setMoves] = useState<ReadonlyMap<string, { status: string; saved: boolean }>>(new Map());

  const change = (id: string, move?: { status: string; saved: boolean }) =>
    setMoves((known) => {
      const next = new Map(known);
      if (move) next.set(id, move);
      else next.delete(id);
      return next;
    });
  // What was read after a move was saved has it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: new tasks are the reason
  useEffect(() => {
    setMoves((known) => (known.size ? new Map([...known].filter(([, { saved }]) => !saved)) : known));
  }, [tasks]);

  const move = async (id: string, status: string) => {
    change(id, { status, saved: false });
    const reply = await moveTask(id, status);
    change(id, reply.ok ? { status, saved: true } : undefined);
    if (!reply.ok) toast.error(reply.error.message);
  };
  const columns = useMemo(
    () => boardOf(tasks, new Map([...moves].map(([id, { status }]) => [id, status]))),
    [tasks, moves],
  );
  return { ...state, columns, isEmpty: tasks.length === 0 && !earlier, earlier, move };
}
