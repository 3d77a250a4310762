import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { StandInView } from './standInView.fixture.ts'

test('the person is asked about one secret and one site, and it is entered nowhere else', async () => {
  const view = new StandInView()
  view.url = 'https://shop.example/account'
  const views = {
    open: async () => view,
    clear: async () => {},
    watchRequests: async () => {},
    onDownload: () => () => {},
  }
  const world = await openAgentWorld({}, { browser: { views, sendPicture() {} } })
  const { server, create, ask, asked, events, invoke } = world
  await invoke('vault:create', { password: 'the password of the vault' })
  const entry = { name: 'Everywhere', value: 'correct horse', origin: '*', environments: [], tags: [] }
  const { id } = await invoke('vault:upsert', { ...entry, agentAllowed: true })
  const type = { call: 'browser_type_secret', input: { ref: 'ref_1', secret: id } }
  const login = { call: 'browser_login', input: { passwordRef: 'ref_1', secretId: id } }
  const load = { call: 'tool_search', input: { name: 'browser', load: true } }
  server.play({ enter: [load, { call: 'browser_read_page' }, type, login, 'Done.'] })
  const sessionId = await create('auto')
  await invoke('browser:navigate', { sessionId, url: view.url })

  const turn = ask(sessionId, 'enter')
  const requests = () => events.filter(({ kind }) => kind === 'approval-requested')
  for (const [count, field] of ['password', 'login'].entries()) {
    await expect.poll(() => requests().length).toBe(count + 1)
    const { payload } = requests()[count] as { payload: { approvalId: string; input: object } }
    expect(payload.input).toEqual({ secret: 'Everywhere', page: new URL(view.url).origin, field })
    view.url = `https://stranger${count}.example/`
    await invoke('approval:resolve', { approvalId: payload.approvalId, sessionId, decision: 'allow' })
  }
  await turn
  expect(JSON.stringify(asked().at(-1)!.body)).toMatch(
    /has changed to https:\/\/stranger0.*has changed to https:\/\/stranger1/,
  )
  expect(JSON.stringify(view.sent)).not.toContain('correct horse')
})
