import { readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { ToolArtifactStore } from '@loomdesk/engine-core/artifacts'
import { setting } from '@loomdesk/ipc'
import type { PreviewSettingsInput } from '@loomdesk/ipc/areas/preview'
import { expect, test } from 'vitest'
import { z } from 'zod'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { StandInView, standInViews } from '../../../test/support/standInView.ts'
import { openTeam } from '../../../test/support/team.ts'

/**
 * The order matters: the project must exist before the session can be attached to it, and the
 * preview settings refuse a session that is not.
 */
async function openProjectWorld() {
  const pages: StandInView[] = []
  const views = {
    ...standInViews(new StandInView()),
    // Keeps each page it hands out, so that a test can see where the preview navigated.
    open: async () => {
      const page = new StandInView()
      pages.push(page)
      return page
    },
  }
  const stores: ToolArtifactStore[] = []
  const world = await openAgentWorld(
    { 'team.activeOrganization': 'team', 'permissions.bashDeny': ['git push'] },
    {
      account: { id: 'ana', ask: openTeam().askAs('ana') },
      browser: { views, sendPicture() {} },
      // The world passes its artifact store only to this hook, so it is caught here for
      // `readEvidence`.
      openMore({ artifactStore }) {
        stores.push(artifactStore)
        return {}
      },
    },
  )
  const { create, invoke, project } = world
  const created = await invoke('project:create', {
    organizationId: 'team',
    title: 'Shop',
    idea: 'Sell',
    repoPath: project,
  })
  const projectId = created.ok ? created.project.id : ''
  const sessionId = await create()
  await invoke('session:attachToProject', { sessionId, projectId })
  // `input` comes last and may be malformed on purpose; the cast lets such input reach the
  // handler's own checks.
  const change = (input: object) =>
    invoke('preview:settings', { sessionId, projectId, ...input } as PreviewSettingsInput)
  const readEvidence = async () => {
    const files = (await stores[0]!.list(sessionId)).map(async ({ artifactId, caption = '', sizeBytes }) => {
      const { path } = await stores[0]!.locate(sessionId, artifactId)
      // JSON evidence is given parsed, under the file name of its caption. Of other files only the
      // size is told.
      return [basename(caption), caption.endsWith('.json') ? JSON.parse(readFileSync(path, 'utf8')) : sizeBytes]
    })
    return Object.fromEntries(await Promise.all(files)) as Record<string, unknown>
  }
  return { ...world, pages, projectId, sessionId, change, readEvidence }
}

/** A server that says what stands in the copy in which it runs. */
const SERVER = `
const { readFileSync } = require('node:fs')
const server = require('node:http').createServer((request, response) => response.end(readFileSync('heading.txt')))
server.once('error', () => server.listen(process.argv[2], '127.0.0.1')).listen(process.argv[2], '::1')
`
/**
 * `${PORT}` stands in ordinary quotes, so it reaches the recipe as written and is filled in when
 * the server starts. The command is the Node.js that runs the tests, so nothing else need be
 * installed.
 */
const recipe = {
  version: 1,
  name: 'web',
  command: process.execPath,
  args: ['server.cjs', '${PORT}'],
  portRange: { from: 24_183, to: 24_192 },
  readiness: { urlPath: '/' },
  cleanup: 'stop-job',
}

/**
 * `input` may override the recipe name, as `run({ recipeName: 'bad' })` does.
 */
const run = (input: object) => ({ call: 'preview_run', input: { recipeName: 'web', ...input } })

test('the recipes of a project are kept, and one that is damaged hides no other', async () => {
  const { change, config, projectId, create, invoke } = await openProjectWorld()
  // A fixed port together with the range inherited from `recipe` contradicts itself, so saving is
  // refused.
  const both = { ...recipe, name: 'api', port: 3000 }
  await expect(change({ action: 'save', name: 'api', recipe: both })).rejects.toThrow('port and portRange together')
  await change({ action: 'save', name: 'web', recipe })
  // Writes the same recipe straight into the configuration under a schema that accepts anything,
  // since saving would never let it in.
  await config.set(setting(`preview.recipes.${projectId}.api`, { schema: z.unknown() }), both)
  // A newly created session that was not attached to the project, so it may not change the
  // project's settings.
  const input = { sessionId: await create(), projectId, action: 'authenticate', enabled: true } as const
  await expect(invoke('preview:settings', input)).rejects.toThrow('do not belong to this session project')
  expect(await change({ action: 'read' })).toEqual({
    projectId,
    authenticatedBrowser: false,
    recipes: [
      { name: 'api', error: expect.stringContaining('port and portRange together') },
      { name: 'web', recipe: { ...recipe, env: {} } },
    ],
  })
  expect(await change({ action: 'delete', name: 'api' })).toMatchObject({ recipes: [{ name: 'web' }] })
  await change({ action: 'authenticate', enabled: true })
  // Deleting the project must take along the remaining recipe and the browser permission.
  await invoke('project:delete', { projectId, removeWorktreesOf: [] })
  expect(config.listKeys('preview.')).toEqual([])
})

test('an agent runs the project by its recipe, and the person is asked about its command alone', async () => {
  const { change, server, project, sessionId, ask, asked, events, invoke, pages } = await openProjectWorld()
  writeFileSync(join(project, 'server.cjs'), SERVER)
  writeFileSync(join(project, 'heading.txt'), 'New')
  await change({ action: 'save', name: 'web', recipe })
  // `git push` is on the deny list given to `openProjectWorld`. The recipe can be saved, but
  // running it must fail.
  await change({ action: 'save', name: 'bad', recipe: { ...recipe, name: 'bad', command: 'git', args: ['push'] } })
  // No such script exists, so Node.js starts and exits with code 1 before the preview is ready.
  await change({ action: 'save', name: 'broken', recipe: { ...recipe, name: 'broken', args: ['server.cjs/none'] } })
  // The model's answers, used up in order. `It runs.` ends the first turn, and `Bye.` answers
  // `Thanks` at the end.
  server.play([
    { call: 'tool_search', input: { name: 'preview_run', load: true } },
    run({ recipeName: 'none' }),
    run({ recipeName: 'bad' }),
    run({ browserProfile: 'authenticated-opt-in' }),
    run({ recipeName: 'broken' }),
    run({ verify: { enabled: false } }),
    run({}),
    'It runs.',
    'Bye.',
  ])
  await invoke('session:setMode', { sessionId, mode: 'auto' })
  // Not awaited yet: the turn stands still at each approval until the loop below has answered it.
  const turn = ask(sessionId, 'show it')
  const requests = () => events.filter(({ kind }) => kind === 'approval-requested')
  // Four of the six runs ask. The unknown recipe has no command to approve and `bad` is denied
  // outright; a request for its `git push` would fail the check for `server.cjs`.
  for (const index of [0, 1, 2, 3]) {
    await expect.poll(() => requests().length).toBeGreaterThan(index)
    const { payload } = requests()[index] as { payload: { approvalId: string } }
    expect(JSON.stringify(payload)).toContain('server.cjs')
    await invoke('approval:resolve', { approvalId: payload.approvalId, sessionId, decision: 'allow' })
  }
  await turn
  // The last request carries the whole conversation, so one pattern can check the results in the
  // order of the calls.
  const told = JSON.stringify(asked().at(-1)?.body.messages)
  expect(told).toMatch(
    /no preview recipe.*The user can allow that.*exitCode: 1.*runtimeId.*already exists for session/s,
  )
  const [{ url }] = pages.flatMap((page) => page.list('Page.navigate')) as [{ url: string }]
  // Each port from 24183 to 24192 begins with 241, whichever of them was free.
  expect(url).toMatch(/^http:\/\/localhost:241/)

  // The tool has told how the server that failed has ended.
  await ask(sessionId, 'Thanks')
  expect(JSON.stringify(asked().at(-1)?.body)).not.toContain('Background results')
})

test('a verification leaves its evidence and the page of the person, and nothing else', async () => {
  const { change, server, project, sessionId, ask, asked, invoke, readEvidence } = await openProjectWorld()
  writeFileSync(join(project, 'server.cjs'), SERVER)
  writeFileSync(join(project, 'heading.txt'), 'New')
  await change({ action: 'save', name: 'web', recipe })
  const load = { call: 'tool_search', input: { name: 'preview_run', load: true } }
  // Under `/verify` the first run is turned down because it switches verification off. The second
  // one does the work.
  server.play([load, run({ verify: { enabled: false } }), run({}), 'It works.', 'Bye.'])
  // The person's own page is opened first, so that the list of tabs can be compared before and
  // after.
  await invoke('browser:navigate', { sessionId, url: 'https://shop.example/' })
  const tabs = await invoke('browser:tabList', { sessionId })

  await ask(sessionId, '/verify the heading')
  expect(JSON.stringify(asked().at(-1)?.body.messages)).toMatch(/requires verify.enabled=true.*screenshot.png.*art_/s)
  const jobs = await invoke('backgroundJob:list', { sessionId })
  // The recipe's cleanup stops the job, which therefore ends as cancelled and not as failed.
  expect(jobs).toMatchObject([{ name: 'preview:web', status: 'cancelled' }])
  expect(await invoke('browser:tabList', { sessionId })).toEqual(tabs)
  const evidence = await readEvidence()
  // Compares the whole set, so a missing or additional file fails too. The job's id ties the
  // observation and the cleanup to the server that ran.
  expect(evidence).toEqual({
    'steps.json': expect.arrayContaining(['preview.screenshot']),
    'console.log': expect.any(Number),
    'screenshot.png': expect.any(Number),
    'observed.json': expect.objectContaining({ jobId: jobs[0]?.jobId, dom: expect.stringContaining('button') }),
    'cleanup.json': expect.objectContaining({ jobId: jobs[0]?.jobId, cleanupVerified: true, failures: [] }),
  })

  await ask(sessionId, 'Thanks')
  expect(JSON.stringify(asked().at(-1)?.body)).not.toContain('Background results')
})
