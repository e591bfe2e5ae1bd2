/*
 * Draws the settings of a code node: an editor for the code, followed by the timeout field it
 * shares with the HTTP request panel. The node's type decides the language, which the user sees
 * but can't change here. PanelForm draws both fields from one list.
 */
import { CodeEditor } from '@/src/components/common/code-editor';
import { Badge } from '@/src/components/kit';
import type { NodePanelProps } from '@/src/components/workflow/canvas-records';
import { TIMEOUT } from './http-request';
import { type PanelField, PanelForm } from './panel-form';
import { shownText, withValue } from './panel-values.pure';

/**
 * How each language hands back its output differs, so the sample and the sentence below the editor
 * must say the same: Python fills result, JavaScript returns.
 */
const LANGUAGES = {
  python: {
    name: 'Python',
    sample: "# Your Python code here\nresult = {'output': 'hello'}",
    gives: 'What you put into result is the output.',
  },
  javascript: {
    name: 'JavaScript',
    sample: "// Your JavaScript code here\nreturn { output: 'hello' };",
    gives: 'What you return is the output.',
  },
};

function Code({ node, parameters, onParametersChange }: NodePanelProps) {
  // Any type other than code_python is treated as JavaScript.
  const language = node.type === 'code_python' ? 'python' : 'javascript';
  const { name, sample, gives } = LANGUAGES[language];
  return (
    <>
      <p className="flex items-center justify-between font-medium text-sm">
        Language <Badge variant="secondary">{name}</Badge>
      </p>
      <section aria-label="Code">
        <h3 className="mb-1.5 font-medium text-sm">Code</h3>
        <CodeEditor
          label="Code"
          placeholder={sample}
          language={language}
          height={260}
          className="rounded-md border"
          value={shownText(parameters.code)}
          onChange={(code) => onParametersChange(withValue(parameters, 'code', code))}
        />
        <p className="mt-1.5 text-faint text-xs">
          <code>input</code> holds what the step before put out, <code>nodes</code> the outputs of all earlier
          steps by name. {gives}
        </p>
      </section>
    </>
  );
}

/**
 * The code comes in as a custom field, because its editor and the notes around it are drawn here.
 */
const CODE: readonly PanelField[] = [{ kind: 'custom', key: 'code', draw: Code }, TIMEOUT];
export const CodeNodePanel = (props: NodePanelProps) => <PanelForm {...props} fields={CODE} />;
