/*
 * Searches a project's memory and documents and adds notes to it, giving failures back as values
 * instead of throwing. Both searches share `find` and differ only in path and answer schema.
 * Callers check `success` first, then read either the results or the error text.
 */
import {
  type FoundDocument,
  FoundDocuments,
  type FoundNote,
  FoundNotes,
  KeptNote,
} from '@/common/records/memory-note';
import type { Schema } from '@/common/records/schema';
import { thrownInWords } from '@/common/text/error-message.pure';
import { cloudRequest } from './core-api';

/** What is remembered about a project, and its documents, found by their words. The container tag names the project. */

interface Search {
  query: string;
  containerTag: string;
  limit?: number;
  rerank?: boolean;
}

/**
 * A search that finds nothing is still a success, with an empty `results`; `success: false` means
 * that the request itself failed.
 */
export type FoundMemories<T> = { success: true; results: T[] } | { success: false; error: string };

async function find<T>(
  path: string,
  reads: Schema<{ results: T[] }>,
  body: object,
): Promise<FoundMemories<T>> {
  try {
    // Awaited inside the `try`, so that a refusal, a timeout or an unreadable answer ends in the
    // `catch` below.
    const { results } = await cloudRequest(path, { reads, method: 'POST', body });
    return { success: true, results };
  } catch (error) {
    return { success: false, error: thrownInWords(error) };
  }
}

export const searchMemories = async (
  search: Search & { searchMode?: 'hybrid'; includeFullDetails?: boolean },
): Promise<FoundMemories<FoundNote>> => find('/v1/memories/search', FoundNotes, search);

export const searchDocuments = async (
  search: Search & { includeSummary?: boolean },
): Promise<FoundMemories<FoundDocument>> => find('/v1/documents/search', FoundDocuments, search);

export async function addMemory(memory: {
  content: string;
  containerTag: string;
  metadata?: Record<string, unknown>;
}): Promise<{ success: true; id: string; status: string } | { success: false; error: string }> {
  try {
    const { id, status } = await cloudRequest('/v1/memories', {
      reads: KeptNote,
      method: 'POST',
      body: memory,
    });
    return { success: true, id, status };
  } catch (error) {
    return { success: false, error: thrownInWords(error) };
  }
}
