import type { ToolDefinition, ToolParameter } from '@/common/bridge/bridge-types';
import type { OperationKey } from '@/common/bridge/operations.pure';

/** The few words in which the catalogue is written. */

type Parameter = Omit<ToolParameter, 'name'>;

const needed =
  (type: ToolParameter['type']) =>
  (description: string): Parameter => ({ type, description, required: true });

export const textParameter = needed('string');
export const numberParameter = needed('number');
export const listParameter = needed('array');
export const flagParameter = needed('boolean');
export const optionalParameter = (parameter: Parameter): Parameter => ({ ...parameter, required: false });

interface Tool extends Omit<ToolDefinition, 'category'> {
  category?: string;
}

/** The capabilities that have a method of this name. */
type CapabilityWith<Method extends string> = OperationKey extends infer Key
  ? Key extends `${infer Capability}.${Method}`
    ? Capability
    : never
  : never;

/** `leadsTo` is `capability.method`, or the capability alone when the method has the tool's name. */
export function catalogueTool<Name extends string>(
  name: Name,
  leadsTo: OperationKey | CapabilityWith<Name>,
  description: string,
  parameters: Record<string, Parameter> = {},
): Tool {
  const [capability = '', method = name]: string[] = leadsTo.split('.');
  return {
    name,
    description,
    capability,
    method,
    parameters: Object.entries(parameters).map(([key, parameter]) => ({ name: key, ...parameter })),
  };
}

export const group = (category: string, tools: readonly Tool[]): ToolDefinition[] =>
  tools.map((each) => ({ category, ...each }));
