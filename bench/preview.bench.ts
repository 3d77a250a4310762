/*
 * Runs the whole application with a scripted model that starts a small web server, and measures
 * the time from that server's first answer to its red page in the panel. Each round then opens a
 * green page of the same server by hand, for comparison. Both colours are noticed on the
 * application's page: awaitPicture() sets a colour and a new promise, which the drawImage()
 * patched by watchPictures() resolves. So the patch comes before the first round, and
 * awaitPicture() before whatever makes the page appear.
 */
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { TestContext } from 'vitest'
import { ask } from '../test/app/ask.ts'
import { Computer } from '../test/support/application.ts'
import { startModelServer } from '../test/support/modelServer/index.ts'
import { createRepository } from '../test/support/repository.ts'
import { buildWhenStale } from '../tools/build.ts'
import { type Measurement, median } from './measure.ts'

const ROUNDS = 5

/** Its page is red, and called by the time of its first answer. All others are green. */
const SERVER = `
let answeredAt
require('node:http').createServer((request, response) => {
  answeredAt ??= Date.now()
  response.setHeader('content-type', 'text/html')
  response.end('<title>' + answeredAt + '</title><body style="background: ' + (request.url === '/' ? 'red' : 'lime') + '">')
}).listen(process.argv[2], '127.0.0.1')
process.stdin.on('end', () => process.exit(0)).resume()
`

declare global {
  /** On the application's page: when the panel has shown a page of the awaited colour. */
  var shown: PromiseWithResolvers<number>
  var awaited: 'red' | 'green'
}

export const title = 'Previews of projects'

/** An agent runs the project, and its person sees the page in the panel. */
export async function bench(): Promise<Measurement[]> {
  buildWhenStale()
  await using server = await startModelServer()
  // Disposal runs backwards: what the computer registered ends first, the last of it before the
  // rest, and the model server closes after that.
  await using closing = new AsyncDisposableStack()
  const computer = new Computer({
    onTestFinished: (end) => closing.defer(async () => end({ task: {} } as TestContext)),
  })
  const repoPath = join(computer.folder, 'shop')
  createRepository(repoPath, { 'server.cjs': SERVER })
  const application = await computer.start()
  const page = application.page!
  await ask(application, 'provider:upsert', { type: 'openai-compatible', name: 'Mine', baseUrl: server.url })
  // The models may become known only some time after the provider is saved, so this waits until
  // there is one to use.
  while ((await ask(application, 'provider:modelOptions')).length === 0) await sleep(50)
  const project = { organizationId: 'local', title: 'Shop', idea: '', repoPath }
  const created = await ask(application, 'project:create', project)
  if (!created.ok) throw new Error(created.error)
  const projectId = created.project.id
  // The backslash leaves ${PORT} as text in the recipe, to be filled in when it runs. The server
  // notes the time of its very first request, so a readiness check at "/" already counts as its
  // first answer.
  const recipe = {
    version: 1,
    name: 'web',
    command: `"${process.execPath}" server.cjs \${PORT}`,
    readiness: { urlPath: '/' },
    cleanup: 'stop-job',
  }
  const place = { projectPath: repoPath, projectId, environmentId: 'local', mode: 'yolo' } as const
  const { id: sessionId } = await ask(application, 'session:create', place)
  await ask(application, 'preview:settings', { sessionId, projectId, action: 'save', name: 'web', recipe })
  // The key is the text that every round sends. The tool is loaded in one step and called in the
  // next.
  server.play({
    run: [
      { call: 'tool_search', input: { name: 'preview_run', load: true } },
      { call: 'preview_run', input: { recipeName: 'web' } },
      'It runs.',
    ],
  })
  await page.getByRole('textbox', { name: 'Message' }).waitFor()
  // The patch lives in this page's globals, so a reload would lose it, and the rounds would wait
  // for a promise that nothing resolves.
  await page.evaluate(watchPictures)

  const times: number[] = []
  const bare: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    await page.evaluate(awaitPicture, 'red' as const)
    await ask(application, 'session:send', { sessionId, text: 'run' })
    const shownAt = await page.evaluate(() => shown.promise)
    // The agent's turn must be over before the round goes on, as the next one sends a new message
    // to the same session.
    while ((await ask(application, 'session:get', { sessionId }))?.state !== 'idle') await sleep(50)
    const { tabs } = await ask(application, 'browser:tabList', { sessionId })
    // The title holds the server's time and shownAt the page's, both from the clock of one
    // machine: a title of 1,000,000 and a picture at 1,000,450 give 450 ms.
    times.push(shownAt - Number(tabs[0]!.title))
    await page.evaluate(awaitPicture, 'green' as const)
    const openedAt = Date.now()
    // Any path but "/" is green, so the red page still on show cannot be taken for the new one.
    await ask(application, 'browser:navigate', { sessionId, url: new URL('/other', tabs[0]!.url).href })
    bare.push((await page.evaluate(() => shown.promise)) - openedAt)
    // The page goes with its server.
    for (const { jobId } of await ask(application, 'backgroundJob:list', { sessionId })) {
      await ask(application, 'backgroundJob:cancel', { jobId, sessionId })
    }
    // The old tab has to be gone, or the next round could read its title from tabs[0]. A new
    // server process also notes a new first answer.
    while ((await ask(application, 'browser:tabList', { sessionId })).tabs.length > 0) await sleep(50)
  }
  return [
    {
      name: "from the server's first answer to the page in the panel",
      value: median(times),
      unit: 'ms',
      baseline: { name: 'another of its pages, by hand', value: median(bare) },
      goal: { under: 500 },
    },
  ]
}

/** Runs on the application's page, as does the next. */
function awaitPicture(colour: 'red' | 'green'): void {
  globalThis.awaited = colour
  // A settled promise cannot be used again, so each wait gets a new one.
  globalThis.shown = Promise.withResolvers()
}

function watchPictures(): void {
  const { prototype } = CanvasRenderingContext2D
  // oxlint-disable-next-line typescript/unbound-method -- called with its own context below
  const draw = prototype.drawImage as (...parameters: unknown[]) => void
  prototype.drawImage = function (...parameters: unknown[]) {
    // Draws first, so that the pixel read next belongs to the new picture.
    draw.apply(this, parameters)
    const [red, green] = this.getImageData(20, 20, 1, 1).data
    // The lead of 100 rules out white and grey: white has 255 in both and matches neither colour,
    // while pure red has 255 against 0.
    const isAwaited = globalThis.awaited === 'red' ? red! > green! + 100 : green! > red! + 100
    // Later pictures of the same colour resolve it again without effect, so the time of the first
    // one stands.
    if (isAwaited) globalThis.shown.resolve(Date.now())
  }
}
