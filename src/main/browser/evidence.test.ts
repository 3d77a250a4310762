/*
 * Plays one fixed script of model answers through a single conversation and compares the artifacts
 * that its store holds afterwards. Four turns share the script, each taking answers from where the
 * last one stopped, so adding or dropping a tool call shifts everything behind it. The last two
 * turns are measured against the evidence read after the second.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { ToolArtifactStore } from '@loomdesk/engine-core/artifacts'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import type { AnswerPart, ModelRequest } from '../../../test/support/modelServer/index.ts'
import type { World } from '../world/index.ts'
import { StandInView, standInViews } from '../../../test/support/standInView.ts'

const job = (name: string) => ({ call: 'background_job', input: { name, command: 'echo password=hunter2' } })

/** Calls a tool for the job that was started last. */
const callForJob =
  (call: string) =>
  ({ body }: ModelRequest): AnswerPart => {
    // The id comes from a tool result that may be JSON inside JSON, so each quote can have
    // backslashes before it. The last match belongs to the newest job; slice drops the whole match
    // and leaves the captured id.
    const [jobId] = [...JSON.stringify(body).matchAll(/"jobId\\*":\s*\\*"([\w-]+)/g)].at(-1)!.slice(1)
    return { call, input: { jobId } }
  }

test('only a turn that begins with the skill of the application keeps evidence, and no secrets in it', async () => {
  const view = new StandInView()
  const opened = Promise.withResolvers<ToolArtifactStore>()
  const openMore = ({ artifactStore }: World) => {
    opened.resolve(artifactStore)
    return {}
  }
  const world = await openAgentWorld({}, { browser: { views: standInViews(view), sendPicture() {} }, openMore })
  const { project, server, create, ask, asked } = world
  const store = await opened.promise
  const readEvidence = async (sessionId: string) => {
    const files = (await store.list(sessionId)).map(async ({ artifactId, caption = '', mimeType }) => {
      const { path } = await store.locate(sessionId, artifactId)
      return [basename(caption), mimeType === 'image/png' ? 'a picture' : readFileSync(path, 'utf8')]
    })
    return (await Promise.all(files)).toSorted(([a = ''], [b = '']) => a.localeCompare(b))
  }

  const look = { call: 'browser_read_page' }
  const work = [
    { call: 'browser_navigate', input: { url: 'http://localhost:4173/cart?token=abc' } },
    look,
    { call: 'browser_screenshot' },
    job('Check'),
    callForJob('wait_background_job'),
  ]
  const load = { call: 'tool_search', input: { name: 'browser', load: true } }
  const own = [load, job('Before'), 'It runs.']
  // The first turn ends at "It runs.", so the wait that opens the second turn names the job
  // "Before", which that turn did not start, and is refused. The later wait finds "Check" and
  // succeeds.
  server.play([...own, callForJob('wait_background_job'), ...work, 'It works.', look, 'Yes.', look, 'Yes.'])
  const sessionId = await create()
  await ask(sessionId, 'Run it.')
  await ask(sessionId, '/verify the cart')
  expect(JSON.stringify(asked().at(-1)?.body)).toContain('verification run ownership violation')
  const evidence = await readEvidence(sessionId)
  expect(evidence).toEqual([
    ['cleanup.json', expect.stringContaining('"status":"passed"')],
    ['console.log', 'password=[REDACTED]\n'],
    ['observed.json', expect.stringContaining('button')],
    ['screenshot.png', 'a picture'],
    ['steps.json', expect.stringContaining('"url":"http://localhost:4173/cart"')],
  ])

  // Neither a plain turn nor a project's own skill of the same name may add to the evidence,
  // though both read the page.
  await ask(sessionId, 'Does it still?')
  mkdirSync(join(project, '.tarvo/skills/verify'), { recursive: true })
  writeFileSync(join(project, '.tarvo/skills/verify/SKILL.md'), 'Our own way.')
  await ask(sessionId, '/verify')
  expect(JSON.stringify(asked().at(-1)?.body)).toContain('Our own way.')
  expect(await readEvidence(sessionId)).toEqual(evidence)
})
