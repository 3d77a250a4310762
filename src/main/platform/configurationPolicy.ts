import { isRecord } from '@loomdesk/engine-shared'

/** Whether a tool call only reads the configuration, so that it needs no approval as a change does. */
export function configurationToolReadsOnly(name: string, input: unknown): boolean {
  return name === 'loom_config' && isRecord(input) && input.action === 'inspect'
}
