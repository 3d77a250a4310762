import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { SessionFiles, ToolArtifactStore } from '@loomdesk/engine-core/artifacts'
import { BackgroundJobService } from '@loomdesk/engine-core/jobs'
import { parsePreviewRecipe } from '@loomdesk/ipc/areas/preview'
import { expect, onTestFinished, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import {
  classifyPreviewPath,
  classifyPreviewUrl,
  isDocumentPreviewPath,
  resolvePreviewDirectory,
  resolvePreviewPath,
} from './previewPolicy.ts'
import { PreviewService, type PreviewStart } from './previewService.ts'

/** Many development servers listen on this address alone, and some stop at the end of their input. */
const SERVER = `
const server = require('node:http').createServer((request, response) => {
  response.writeHead(process.env.BROWSER === 'none' ? 200 : 500).end()
})
const port = Number(process.argv[2])
server.once('error', () => server.listen(port, '127.0.0.1')).listen(port, '::1')
process.stdin.on('end', () => process.exit(0)).resume()
`

/**
 * `open` may be called repeatedly: each service then shares the jobs but knows none of the others'
 * runs, as after a restart of the application.
 */
function openWorld() {
  const projectRoot = useFolder()
  writeFileSync(join(projectRoot, 'server.cjs'), SERVER)
  const jobs = new BackgroundJobService({ dataDir: useFolder(), getFolder: () => projectRoot })
  const released: string[] = []
  const open = () =>
    new PreviewService({
      jobs,
      browser: {
        async configurePreviewProfile() {},
        // Without a tab, a proof of cleanup would depend on the job and the port alone.
        hasPreviewTab: () => false,
        releasePreviewProfile: async (sessionId) => void released.push(sessionId),
      },
      getPolicy: () => ({ projectRoot }),
      isAuthenticatedAllowed: () => false,
      onEndRead() {},
      artifactStore: new ToolArtifactStore({
        files: new SessionFiles(useFolder()),
        listSecrets: () => [],
        now: Date.now,
      }),
      now: Date.now,
    })
  // The jobs are real processes that would outlive the test, so they are cancelled before their
  // service closes.
  onTestFinished(async () => {
    for (const { sessionId } of jobs.store.listAll(false)) await jobs.cancelAll(sessionId)
    jobs.close()
  })
  return { jobs, released, open }
}

/**
 * The escaped placeholder stays in the command as text until the service fills in the port. The
 * quotes keep a path to Node with spaces in one piece.
 */
const describe = (recipe: object, more: Partial<PreviewStart> = {}): PreviewStart => ({
  sessionId: 's',
  projectId: 'shop',
  recipe: parsePreviewRecipe(
    { version: 1, name: 'web', cleanup: 'stop-job', command: `"${process.execPath}" server.cjs \${PORT}`, ...recipe },
    'web',
  ),
  ...more,
})
/**
 * Ten ports, away from the default range, so that previews which already run on this machine do
 * not disturb the tests.
 */
const web = { portRange: { from: 24_173, to: 24_182 }, readiness: { urlPath: '/' } }

test('a server is found wherever it listens, and the next one gets its port once its job has ended', async () => {
  const { jobs, open } = openWorld()
  const service = open()
  // Not awaited, so the second start meets a run that has no runtime yet and can name no job.
  // After the first has finished, the message does name it.
  const start = service.start(describe(web))
  await expect(service.start(describe(web))).rejects.toThrow('already exists')
  const { port, job, readiness } = await start
  expect(readiness).toBe('verified')
  await expect(service.start(describe(web))).rejects.toThrow(`end its job ${job.jobId}`)
  // Another session may run its own preview at the same time, but has to move on to a different
  // port.
  const other = await service.start(describe(web, { sessionId: 'other' }))
  expect(other.port).not.toBe(port)

  // The job is ended behind the service's back, so `followEnd` has to be called by hand, as the
  // event listener does in the application. It gives up the reserved port.
  await jobs.cancelForSession(job.jobId, 's')
  await service.followEnd(job)
  const next = await service.start(describe(web))
  // The two active jobs are the new one and that of the other session, as the ended one is no
  // longer listed.
  expect([next.port, jobs.store.listAll(false).length]).toEqual([port, 2])
  await service.stopAll()
  expect(jobs.store.listAll(false)).toEqual([])
  expect(() => service.requireRuntime('s')).toThrow('No preview runtime exists')
})

test('a server that a killed application has left makes room for the next one, and that of a running one stays', async () => {
  const { jobs, open } = openWorld()
  // The parent process is alive and is not this one, so the job counts as owned by another running
  // application.
  const metadata = { port: 1, owner: { pid: process.ppid } }
  const other = jobs.start({ sessionId: 's', name: 'preview:web', process: { command: 'sleep 600' }, metadata })
  // This job carries the test's own process id, and the second service does not know it. That
  // makes it a left server, which the next start ends.
  const { port, job } = await open().start(describe(web))
  // Asks for exactly this port, so there is no other to fall back on: the start succeeds only if
  // the left server has let go of it.
  const next = await open().start(describe({ readiness: {}, port }))
  expect(next.port).toBe(port)
  const [left, kept] = [job, other].map(({ jobId }) => jobs.getForSession(jobId, 's').status)
  expect([left, kept]).toEqual(['cancelled', 'running'])
})

test.each([
  [
    'a command that fails',
    { command: 'exit 3' },
    /stopped before readiness \(jobId: .+, status: failed, exitCode: 3\)/,
  ],
  ['a server that stays silent', { command: 'sleep 60', readiness: { timeoutMs: 300 } }, /was not verified/],
])('%s ends the preview, and its job tells why', async (_, recipe, message) => {
  const { jobs, released, open } = openWorld()
  const service = open()
  await expect(service.start(describe({ ...web, ...recipe }))).rejects.toThrow(message)
  // The failed start has cancelled its job and released the browser profile once.
  expect([jobs.store.listAll(false), released]).toEqual([[], ['s']])
  // Reaches the refusal of the profile only because the failed run was forgotten. Otherwise it
  // would fail as a second preview.
  await expect(service.start(describe(web, { profile: 'authenticated-opt-in' }))).rejects.toThrow('The user can allow')
})

test('a preview shows the files of its project and the servers of this machine', () => {
  const folder = useFolder()
  const projectRoot = join(folder, 'project')
  mkdirSync(join(projectRoot, 'docs'), { recursive: true })
  for (const name of ['page.html', 'image.png', 'notes.bin', 'docs/report.pdf', '../secret.pdf']) {
    writeFileSync(join(projectRoot, name), 'text')
  }
  // Links back to the folder around the project, so "out/secret.pdf" exists but lies outside. The
  // type "junction" lets Windows create the link without special rights.
  symlinkSync(folder, join(projectRoot, 'out'), 'junction')
  const policy = { projectRoot, allowedUrlOrigins: ['https://staging.example'] }
  const classify = (path: string) => {
    const { kind, panel } = classifyPreviewPath(policy, path)
    return `${kind} in ${panel}`
  }
  expect(['page.html', 'image.png', 'docs/report.pdf'].map(classify)).toEqual([
    'html in browser',
    'image in document',
    'pdf in document',
  ])
  // Each path fails at a different check. "out" is itself a link and so no file, which is why it
  // reads as missing and not as an escape.
  for (const [path, message] of [
    ['notes.bin', 'MIME is not supported'],
    ['../secret.pdf', 'escapes the project'],
    ['out/secret.pdf', 'symlink escapes'],
    ['out', 'does not exist'],
    [join(projectRoot, 'page.html'), 'must be relative'],
  ] as const) {
    expect(() => classify(path)).toThrow(message)
  }
  // The files hold "text", which is four bytes and one more than allowed.
  expect(() => classifyPreviewPath({ projectRoot, maxFileBytes: 3 }, 'page.html')).toThrow('exceeds 3 bytes')
  // "page.html" and the separator before it are ten characters, so the cut leaves the real path of
  // the project.
  expect(resolvePreviewDirectory(policy, '.')).toBe(resolvePreviewPath(policy, 'page.html').slice(0, -10))
  expect(() => resolvePreviewDirectory(policy, 'out')).toThrow('outside or not a directory')
  const isDocument = (path: string) => isDocumentPreviewPath(projectRoot, path)
  // The second path passes through "docs" but ends beside it.
  expect(['docs/report.pdf', 'docs/../secret.pdf'].map(isDocument)).toEqual([true, false])

  for (const url of ['http://[::1]:3000/', 'https://localhost/a', 'https://staging.example/b']) {
    expect(classifyPreviewUrl(policy, url)).toMatchObject({ url, panel: 'browser' })
  }
  expect(() => classifyPreviewUrl(policy, 'https://example.com/c')).toThrow('not allowed: https://example.com')
  expect(() => classifyPreviewUrl(policy, 'ftp://localhost')).toThrow('must use HTTP(S)')
})
