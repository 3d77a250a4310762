import { createTextRedactor } from '@loomdesk/engine-core/artifacts'
import {
  captureWorkspaceSnapshot,
  createDiagnosticSnapshot,
  exportDiagnosticBundle,
  type SystemDoctorInput,
} from '@loomdesk/engine-core/diagnostic-snapshot'
import { type ContextInput, createContextBudget } from '@loomdesk/engine-shared'
import { gitService } from '../git/index.ts'
import { strikeOutSecrets } from '../secrets/index.ts'

interface BundleInput {
  workspaceRoot: string
  context: { inputs: readonly ContextInput[]; provider?: object }
  /** What interfaces have measured. */
  observations?: object
  /** What services see of themselves. */
  system?: SystemDoctorInput
  /** Keys that must not leave the machine. */
  secrets: readonly string[]
}

const COMMITS = 20
const UNKNOWN = 'unknown'

/** Writes what somebody needs who helps from afar. A folder without a repository, or a machine without git, is said to be so. */
export async function buildEngineDiagnosticBundle(input: BundleInput): Promise<string> {
  const { workspaceRoot: root, context, observations, system, secrets } = input
  const redact = createTextRedactor(secrets)
  const clean = (text: string) => strikeOutSecrets(redact(text.replaceAll(root, '…')))
  const [status, commits] = await Promise.all([
    gitService.statusDetailed(root).catch(() => undefined),
    gitService.log(root, COMMITS).catch(() => undefined),
  ])
  const branch = () => clean(status?.branch ?? UNKNOWN)
  const workspace = await captureWorkspaceSnapshot({
    root,
    branch,
    // Nobody knows into which branch the work is to go.
    mainBranch: branch,
    status: () =>
      status
        ? (['staged', 'modified', 'untracked'] as const).flatMap((kind) =>
            status[kind].map((path) => clean(`${kind} ${path}`)),
          )
        : UNKNOWN,
    recentCommits: () =>
      commits ? commits.map(({ hash, message }) => clean(`${hash.slice(0, 7)} ${message}`)) : UNKNOWN,
  })
  const { inputs, provider } = context
  return exportDiagnosticBundle(
    createDiagnosticSnapshot({ workspace, context: createContextBudget(inputs, provider), observations, system }),
  )
}
