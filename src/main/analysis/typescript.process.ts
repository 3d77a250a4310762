// A program of its own: the analysis of one workspace. It ends with the process that has started it.
import { formatError } from '@loomdesk/engine-shared'
import type { AnalysisInput, AnalysisRequest, AnalysisResponse } from './analysisProtocol.ts'
import { TypeScriptWorkspace } from './typescriptWorkspace.ts'

if (!process.send) throw new Error('TypeScript analysis must run in its worker')

let workspace: TypeScriptWorkspace | undefined

process.on('message', async ({ id, input, cwd }: AnalysisRequest) => {
  process.send?.({ id, ...(await answer(input, cwd)) } satisfies AnalysisResponse)
})
process.on('disconnect', () => process.exit())

async function answer(input: AnalysisInput, cwd: string) {
  try {
    workspace ??= new TypeScriptWorkspace(cwd)
    return { ok: true, result: await workspace.analyze(input) } as const
  } catch (error) {
    return { ok: false, error: formatError(error) } as const
  }
}
