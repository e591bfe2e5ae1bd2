import { MarkdownView } from './markdown-view';

/** Markdown on the dark translucent surfaces that float over other windows. */
export const GlassMarkdown = ({ content }: { content: string }) => (
  <div data-theme="dark" className="glass-md">
    <MarkdownView isAssistantContent content={content} />
  </div>
);
