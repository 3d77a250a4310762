/*
 * Starts a recipe through the service, shows its page in the browser and, if wanted, collects
 * evidence of what the page looks like. Servers belong to the root session, while pages are
 * addressed by the calling agent, so `callerId` is translated wherever the service is asked. A
 * start goes from the checks to the server, then to navigation and verification, and a failed
 * navigation ends the server again.
 */
import { findRootSession, withTimeout } from '@loomdesk/engine-shared'
import type { PreviewBrowserProfile, PreviewRecipe } from '@loomdesk/ipc/areas/preview'
import type { BrowserManager } from '../browser/index.ts'
import { classifyPreviewUrl, type PreviewPolicy } from './previewPolicy.ts'
import type { PreviewObservation, PreviewRuntime, PreviewService } from './previewService.ts'
import type { PreviewSettingsStore } from './previewSettings.ts'

export interface PreviewRequest {
  /** The agent that calls, which may be any of the session. */
  callerId: string
  projectId: string
  recipeName: string
  target?: { url: string }
  browserProfile: PreviewBrowserProfile
  verify: { enabled: boolean; maxAttempts: number; timeoutMs: number }
  /** Names a verification run, of whose preview only the evidence stays. */
  verificationRunId?: string | undefined
  signal?: AbortSignal
}

interface Needs {
  service: PreviewService
  settings: Pick<PreviewSettingsStore, 'getRecipe' | 'read'>
  browser: Pick<
    BrowserManager,
    'navigatePreview' | 'readConsole' | 'readNetwork' | 'readPage' | 'revokePreviewProfile' | 'screenshot'
  >
  getPolicy(sessionId: string): PreviewPolicy
}

type RecipeSummary = { name: string; error?: string } & Pick<PreviewRecipe, 'port' | 'portRange'>

/** Opens what the service runs in the built-in browser, for agents and the person beside them. */
export class PreviewRunner {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  /** The page stays open, unless a verification run wants it. Answers what it looks like, if that is wanted. */
  async start({ callerId, projectId, recipeName, target, verify, signal, ...request }: PreviewRequest) {
    const { browserProfile: profile, verificationRunId } = request
    // Refused before anything starts, since the evidence is what such a run is for.
    if (verificationRunId && !verify.enabled) throw new Error('A verification run requires verify.enabled=true.')
    const { service, settings, getPolicy } = this.#needs
    const sessionId = findRootSession(callerId)
    // Checked before the server starts, so that a refused address costs no job and no port.
    const wanted = target && classifyPreviewUrl(getPolicy(sessionId), target.url)
    const recipe = settings.getRecipe(projectId, recipeName)
    const runtime = await service.start({ sessionId, projectId, recipe, profile, verificationRunId, signal })
    const runtimeId = runtime.job.jobId
    // A checked address is of kind "url", so the comparison merely narrows the type. Without a
    // target, the root page is opened.
    const url = addressFor(runtime, wanted?.kind === 'url' ? wanted.url : undefined)
    try {
      await this.#open(callerId, runtime, url, signal)
    } catch (error) {
      // The server is of no use without its page, and left running it would make the session's
      // next start fail as a second preview.
      await service.stop(sessionId, runtimeId)
      throw error
    }
    const { readiness } = runtime
    if (!verify.enabled) return { runtimeId, url, readiness }
    try {
      const { dom, console, network, artifactIds } = await this.verify(callerId, runtimeId, verify)
      // Only a verification run stores files, so other callers get no `artifactIds`.
      return { runtimeId, url, readiness, dom, console, network, ...(artifactIds && { artifactIds }) }
    } finally {
      // Runs after a failed verification too. It throws when the cleanup cannot be proven, so a
      // run can fail here although its evidence was complete.
      if (verificationRunId) await service.stop(sessionId, runtimeId)
    }
  }

  /**
   * The time limit counts for each attempt: three attempts with 10,000 ms may take about 30
   * seconds. A runtime that already has evidence gets the same answer again, without a new
   * capture.
   */
  verify(callerId: string, runtimeId?: string, { maxAttempts = 1, timeoutMs = 10_000 } = {}) {
    const capture = async (attempt = 1): Promise<PreviewObservation> => {
      try {
        return await withTimeout(this.capture(callerId), timeoutMs, 'The page of the preview does not answer.')
      } catch (error) {
        if (attempt >= maxAttempts) throw error
        return capture(attempt + 1)
      }
    }
    return this.#needs.service.verify(findRootSession(callerId), runtimeId, capture)
  }

  /**
   * The service refuses an observation without a screenshot, so that part is not optional in
   * practice.
   */
  async capture(callerId: string): Promise<PreviewObservation> {
    const { browser } = this.#needs
    const { yaml } = await browser.readPage(callerId)
    return {
      dom: yaml,
      console: browser.readConsole(callerId).entries,
      network: browser.readNetwork(callerId).entries,
      screenshot: (await browser.screenshot(callerId)).pngBase64,
      steps: ['preview.readPage', 'preview.readConsole', 'preview.readNetwork', 'preview.screenshot'],
    }
  }

  /** Lists the recipes without their commands, which may hold secrets. */
  listRecipes(projectId: string): RecipeSummary[] {
    return this.#needs.settings.read(projectId).recipes.map((found) => {
      // A recipe that could not be read stays in the list with its error.
      if ('error' in found) return found
      const { name, port, portRange } = found.recipe
      return { name, port, portRange }
    })
  }

  /** Signs all sessions of the project out of its previews. */
  revokeProfile(projectId: string): Promise<void> {
    return this.#needs.browser.revokePreviewProfile(projectId)
  }

  /**
   * `failAtEnd` rejects when the job ends and otherwise stays pending, so the race is won either
   * by the navigation or by the failure of the server. A server that dies while its page loads is
   * thus reported at once.
   */
  async #open(callerId: string, { job }: PreviewRuntime, url: string, signal?: AbortSignal): Promise<void> {
    const done = new AbortController()
    const stop = signal ? AbortSignal.any([signal, done.signal]) : done.signal
    const { browser, service } = this.#needs
    try {
      await Promise.race([
        browser.navigatePreview(callerId, url, stop),
        service.failAtEnd(findRootSession(callerId), job.jobId, stop),
      ])
    } finally {
      // Ends the wait that lost the race, which could otherwise watch the job for up to an hour.
      // Once aborted, it no longer rejects.
      done.abort()
    }
  }
}

/** Some servers refuse their own scripts under any other name than "localhost", which leads to both loopback addresses. */
function addressFor({ port }: PreviewRuntime, target = '/'): string {
  const url = new URL(target, `http://localhost:${port}`)
  if (url.port === String(port) && /^(127\.0\.0\.1|\[::1\])$/.test(url.hostname)) url.hostname = 'localhost'
  return url.href
}
