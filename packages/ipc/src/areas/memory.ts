import { z } from 'zod'
import { setting, type SettingValues } from '../setting.ts'

/** Whether agents remember what they learn about a project. */
export const memoryEnabled = setting('memory.enabled', { schema: z.boolean(), default: true, travels: 'value' })

/** An absolute folder that holds the memory of all projects. Empty for one folder a project. */
export const memoryDirectory = setting('memory.directory', { schema: z.string(), default: '' })

declare module '../contract.ts' {
  interface Settings extends SettingValues<typeof memoryEnabled | typeof memoryDirectory> {}
}
