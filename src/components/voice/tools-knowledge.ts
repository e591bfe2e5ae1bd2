/*
 * Lets the voice agent save and search the project's memories, search its documents and put
 * content on the HUD. `knowledgeTools` takes a function instead of a host, so a call works with
 * the project and task the page has at that moment. The memory and document tools turn down an
 * empty text or a missing project before they call a server action, and the searches answer with
 * numbered results. Unsuccessful replies get their own words, while thrown errors go through
 * `orSay`.
 */
import { isRecord } from '@/common/daemon/json.pure';
import type { FoundDocument, FoundNote } from '@/common/records/memory-note';
import { hudContentOf } from '@/common/records/voice-hud-content';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { addMemory, searchDocuments, searchMemories } from '@/src/actions/memory';
import { resolveTaskAgent } from '@/src/components/agents/agent-identity';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { orSay, spoken, type VoiceHost } from './tool-host';
import type { VoiceTool } from './voice-client';

/** What the project remembers, what its documents say, and what is shown over the other windows. */

function readMetadata(text: string): Record<string, unknown> | undefined {
  if (!text) return undefined;
  try {
    const value: unknown = JSON.parse(text);
    // Only a record is taken over as metadata. `42` is valid JSON but no record, so it falls
    // through like plain words and becomes `{ category: '42' }`.
    if (isRecord(value)) return value;
  } catch {
    // Plain words name a category.
  }
  return { category: text };
}

/**
 * A missing or unreadable limit becomes NaN, which `Math.max` passes on and `||` turns into 5.
 * Otherwise 0 and negative numbers become 1, and 3.6 becomes 4.
 */
const limitOf = (limit: unknown) => Math.max(1, Math.round(Number(limit))) || 5;
const part = (text: string | null, length: number) => text && beginningOf(text, length);
/**
 * Drops falsy pieces, so the `&&` parts below vanish together with their labels when a value is
 * null, empty or 0.
 */
const block = (pieces: readonly unknown[]) => pieces.filter(Boolean).join(' ');

/**
 * The index comes from `map`, so the first result is number 1. A similarity of 0.874 reads as
 * `(relevance: 87%)`.
 */
const memoryText = ({ title, memory, chunk, summary, similarity }: FoundNote, index: number) =>
  block([
    `${index + 1}.`,
    title && `"${title}"`,
    part(memory || chunk, 200),
    summary && `Summary: ${part(summary, 150)}`,
    similarity && `(relevance: ${Math.round(similarity * 100)}%)`,
  ]);

const documentText = ({ title, summary, chunks }: FoundDocument, index: number) =>
  block([
    `${index + 1}.`,
    title && `"${title}"`,
    part(summary, 200),
    chunks.length > 0 && `(${chunks.length} matching sections)`,
  ]);

export const knowledgeTools = (host: () => VoiceHost) =>
  ({
    async add_memory({ content, metadata }) {
      const containerTag = host().projectId;
      const text = spoken(content);
      if (!text) return 'Content is required.';
      if (!containerTag) return 'No project selected.';
      return orSay('Error adding memory', async () => {
        const more = isRecord(metadata) ? metadata : readMetadata(spoken(metadata));
        // Spreading undefined adds nothing, so without metadata the key is left out altogether.
        const kept = await addMemory({ content: text, containerTag, ...(more && { metadata: more }) });
        if (!kept.success) return `Failed to save memory: ${kept.error}`;
        return `Memory saved successfully (ID: ${kept.id}). Status: ${kept.status}.`;
      });
    },

    async search_memory({ query, limit }) {
      const containerTag = host().projectId;
      const text = spoken(query);
      if (!text) return 'Search query is required.';
      if (!containerTag) return 'No project selected.';
      return orSay('Error searching memory', async () => {
        const found = await searchMemories({
          query: text,
          containerTag,
          limit: limitOf(limit),
          searchMode: 'hybrid',
          rerank: true,
          includeFullDetails: true,
        });
        if (!found.success) return `Search failed: ${found.error}`;
        if (found.results.length === 0) return 'No memories found matching your query.';
        return [`Found ${found.results.length} memories:`, ...found.results.map(memoryText)].join('\n\n');
      });
    },

    async search_documents({ query, limit, include_summary }) {
      const containerTag = host().projectId;
      const text = spoken(query);
      if (!text) return 'Search query is required.';
      if (!containerTag) return 'No project selected.';
      return orSay('Error searching documents', async () => {
        // The flag may arrive as a boolean or as a text, so both forms of false switch summaries
        // off; a missing one leaves them on.
        const includeSummary = include_summary !== false && include_summary !== 'false';
        const found = await searchDocuments({
          query: text,
          containerTag,
          limit: limitOf(limit),
          rerank: true,
          includeSummary,
        });
        if (!found.success) return `Document search failed: ${found.error}`;
        if (found.results.length === 0) return 'No documents found matching your query.';
        return [`Found ${found.results.length} documents:`, ...found.results.map(documentText)].join('\n\n');
      });
    },

    async show_on_hud(params) {
      const type = spoken(params.content_type);
      const { task } = host();
      const agent = task && resolveTaskAgent(task);
      // The order of the spread matters: `params` may replace the default `source`, but `agent`
      // comes last, so the one worked out from the page's task wins over whatever the call gave.
      const content = hudContentOf(type, { source: 'agent', ...params, agent });
      if (!content) {
        return `Unknown content_type: ${type}. Use: task_progress, step_result, artifact, message, or clear.`;
      }
      return orSay('Error showing on HUD', async () => {
        await desktopApi()?.voiceHudContent(content);
        return `Displayed ${type} on HUD successfully.`;
      });
    },
  }) satisfies Record<string, VoiceTool>;
