import { allowedCommands, deniedCommands } from '@loomdesk/ipc/areas/permission'
import type { ConfigStore, Logger } from '../platform/index.ts'
import { analyzeCommandRules } from './commandRules.ts'

/** Notes in the log when the person's command rules contradict each other. Answers a function that ends it. */
export function reviewCommandRules({ config, log }: { config: ConfigStore; log: Pick<Logger, 'warn'> }): () => void {
  return config.onChange((keys) => {
    const key = [allowedCommands, deniedCommands].map((setting) => setting.key).find((rules) => keys.includes(rules))
    if (!key) return
    const warnings = analyzeCommandRules(config.get(allowedCommands), config.get(deniedCommands))
    if (warnings.length > 0) log.warn({ key, warnings }, 'permission rules need review')
  })
}
