'use client';

import { useEffect, useMemo, useState } from 'react';
import { toast } from 'sonner';
import type { ProjectTask } from '@/common/records/project-task';
import { useTaskActions } from '@/src/components/tasks/use-task-actions';
import { useBoardTasks } from '@/src/components/tasks/use-task-records';
import { boardOf } from './board.pure';

interface Move {
  status: string;
  saved: boolean;
}

/** The project's tasks by column. A new card is there before the next reading. A moved card stands in its new place at once, and goes back if that is refused. */
export function useBoard(projectId: string) {
  const { tasks, earlier, change, ...state } = useBoardTasks(projectId);
  const { moveTask } = useTaskActions();
  const [moves, setMoves] = useState<ReadonlyMap<string, Move>>(new Map());

  // What was read after a move was saved has it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: new tasks are the reason
  useEffect(() => {
    setMoves((known) => (known.size ? new Map([...known].filter(([, { saved }]) => !saved)) : known));
  }, [tasks]);

  const move = async (id: string, status: string) => {
    const own: Move = { status, saved: false };
    setMoves((known) => new Map(known).set(id, own));
    const reply = await moveTask(id, status);
    setMoves((known) => {
      // Moved on meanwhile, the card stands where it was brought last.
      if (known.get(id) !== own) return known;
      const next = new Map(known);
      if (reply.ok) next.set(id, { status, saved: true });
      else next.delete(id);
      return next;
    });
    if (!reply.ok) toast.error(reply.error.message);
  };
  const add = (task: ProjectTask) =>
    change((board) => ({ ...board, tasks: [task, ...board.tasks.filter(({ id }) => id !== task.id)] }));
  const columns = useMemo(
    () => boardOf(tasks, new Map([...moves].map(([id, { status }]) => [id, status]))),
    [tasks, moves],
  );
  return { ...state, columns, isEmpty: tasks.length === 0 && !earlier, earlier, move, add };
}
