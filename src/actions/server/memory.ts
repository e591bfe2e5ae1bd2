import { cloudRequest } from './core-api';

/** What is remembered about a project, and its documents, found by their words. The container tag names the project. */

interface Search {
  query: string;
  containerTag: string;
  limit?: number;
  rerank?: boolean;
}

export interface FoundMemory {
  title?: string;
  memory?: string;
  chunk?: string;
  summary?: string;
  similarity?: number;
}

export interface FoundDocument {
  title?: string;
  summary?: string;
  chunks?: unknown[];
}

export type Found<T> = { success: true; results: T[] } | { success: false; error: string };

async function find<T>(path: string, body: object): Promise<Found<T>> {
  try {
    const { results } = await cloudRequest<{ results: T[] }>(path, { method: 'POST', body });
    return { success: true, results };
  } catch (error) {
    return { success: false, error: (error as Error).message };
  }
}

export const searchMemories = async (
  search: Search & { searchMode?: 'hybrid'; includeFullDetails?: boolean },
): Promise<Found<FoundMemory>> => find('/v1/memories/search', search);

export const searchDocuments = async (
  search: Search & { includeSummary?: boolean },
): Promise<Found<FoundDocument>> => find('/v1/documents/search', search);

export async function addMemory(memory: {
  content: string;
  containerTag: string;
  metadata?: Record<string, unknown>;
}): Promise<{ success: true; id: string; status: string } | { success: false; error: string }> {
  try {
    const kept = await cloudRequest<{ id: string; status: string }>('/v1/memories', {
      method: 'POST',
      body: memory,
    });
    return { success: true, id: kept.id, status: kept.status };
  } catch (error) {
    return { success: false, error: (error as Error).message };
  }
}
