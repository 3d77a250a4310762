import { describeToolCall } from '@loomdesk/engine-shared'
import { createFileReadExecutor } from '../files/index.ts'
import { declareBuiltinTool } from '../tools/index.ts'
import { resolveSessionExecutorOptions } from './sessionTools.ts'
import type { RuntimeCapabilities, SessionConfig } from './types.ts'

/** Reads files for an agent that has not asked for them, so only what it could read without anybody being asked. */
export function openContextFiles(sessionId: string, config: SessionConfig, capabilities: RuntimeCapabilities = {}) {
  const { cwd } = config
  const { isToolCallAllowed, requestToolApproval } = capabilities
  const { fileRead, scope } = resolveSessionExecutorOptions(config)
  const readFile = createFileReadExecutor({ scope, ...fileRead, includeLineNumbers: false })
  return {
    mayRead(path: string): boolean {
      const toolName = 'read_files'
      const input = { files: [{ path }] }
      const facts = describeToolCall(declareBuiltinTool(toolName, cwd), input)
      // Without a person who could be asked, the scope alone decides.
      return isToolCallAllowed?.({ sessionId, toolName, input, facts }) ?? requestToolApproval === undefined
    },
    async loadFileContent(path: string): Promise<string> {
      const content = await readFile({ path }, cwd, { sessionId, agentId: 'compaction', iteration: 0 })
      if (typeof content !== 'string') throw new Error('A picture cannot be attached as text.')
      return content
    },
  }
}
