import { createContext } from 'react';
import type { CodeEditorProps } from '@/src/components/common/code-editor/code-editor-props';

/** The file that somebody went to by keyboard, who goes on typing in it. */
export const FileToType = createContext<{ path: string; place: CodeEditorProps['reveal'] } | null>(null);
