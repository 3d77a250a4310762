/*
 * Lists and opens the artifacts in the session of an automation's run, and updates their findings.
 * Each request names a schedule and a run and passes through #list, which checks that the two
 * belong together before it reads the artifact store; #find then picks one artifact from that
 * list. An artifact id is thus used only after it has turned up in the session of the run. Nothing
 * is cached, so each call looks up the run and its artifacts again.
 */
import { readFile } from 'node:fs/promises'
import type { ToolArtifact, ToolArtifactStore } from '@loomdesk/engine-core/artifacts'
import type { ScheduleBook } from '@loomdesk/engine-core/automations'
import { type ChannelAnswer, type ChannelRequest, localizedError } from '@loomdesk/ipc'
import type { AutomationDeliverable } from '@loomdesk/ipc/areas/scheduler'
import { isTextMime } from '../../shared/documents/documentMime.ts'
import { nameArtifact } from '../deliverables/index.ts'

interface Needs {
  getService(): Pick<ScheduleBook, 'getRun' | 'getScheduleSpec'>
  artifactStore: Pick<ToolArtifactStore, 'list' | 'locate' | 'updateFinding'>
  /** A person has changed files of the session. */
  onPersonChange(sessionId: string): void
}

type RunId = ChannelRequest<'scheduler:deliverables'>
type FileId = ChannelRequest<'scheduler:openDeliverable'>

/** What the runs of automations have left: all that tools have kept in their sessions. */
export class RunFiles {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async listDeliverables(run: RunId): Promise<AutomationDeliverable[]> {
    return (await this.#list(run)).map((artifact) => describe(run, artifact))
  }

  async openDeliverable(file: FileId): Promise<ChannelAnswer<'scheduler:openDeliverable'>> {
    // Must come first: it throws unless the file belongs to the run, so no other path is located
    // or read.
    const artifact = await this.#find(file)
    const { path } = await this.#needs.artifactStore.locate(artifact.sessionId, artifact.artifactId)
    const name = nameArtifact(artifact)
    // Text is decoded as UTF-8. Anything else goes out as base64, since bytes that are not valid
    // UTF-8 would be lost in a string. Either way the whole file is held in memory.
    return isTextMime(artifact.mimeType)
      ? { name, text: await readFile(path, 'utf8') }
      : { name, base64: await readFile(path, 'base64') }
  }

  /** Notes what has become of something that a review has found. */
  async updateFinding({
    status,
    line,
    summary,
    file,
    ...run
  }: ChannelRequest<'scheduler:updateFinding'>): Promise<AutomationDeliverable> {
    const { artifactStore, onPersonChange } = this.#needs
    // Session and owner are taken from the artifact that was found, not from the request.
    const { sessionId, ownerId, artifactId } = await this.#find(run)
    // File, line and summary together tell which finding is meant; the status is what it becomes.
    const finding = { file, line, summary }
    const updated = await artifactStore.updateFinding(sessionId, ownerId, artifactId, finding, status)
    // Reached only when the store has taken the change, as a failure throws before.
    onPersonChange(sessionId)
    return describe(run, updated)
  }

  async #list({ scheduleId, runId }: RunId): Promise<ToolArtifact[]> {
    const { artifactStore, getService } = this.#needs
    const run = getService().getRun(runId)
    // Both ids must lead to the same specId. A run of another schedule gets the same error as one
    // that does not exist.
    if (!run || run.specId !== getService().getScheduleSpec(scheduleId)?.specId) {
      const message = `No existe la ejecución ${runId} en la automatización ${scheduleId}`
      throw localizedError(message, 'automationFailures.run-gone')
    }
    return run.sessionId === undefined ? [] : artifactStore.list(run.sessionId)
  }

  async #find({ artifactId, ...run }: FileId): Promise<ToolArtifact> {
    const artifact = (await this.#list(run)).find((one) => one.artifactId === artifactId)
    if (artifact) return artifact
    const message = `El fichero ${artifactId} no pertenece a la ejecución ${run.runId}`
    throw localizedError(message, 'automationFailures.file-gone')
  }
}

/**
 * Copies chosen fields only, so the session and owner ids are not handed out. Without findings the
 * key is absent, not undefined.
 */
function describe({ scheduleId, runId }: RunId, artifact: ToolArtifact): AutomationDeliverable {
  const { artifactId, mimeType, sizeBytes, findings } = artifact
  return {
    artifactId,
    runId,
    scheduleId,
    name: nameArtifact(artifact),
    mimeType,
    sizeBytes,
    ...(findings && {
      findings: findings.map(({ file, line, summary, status }) => ({ file, line, summary, status })),
    }),
  }
}
