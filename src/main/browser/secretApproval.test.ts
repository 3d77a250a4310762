import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { StandInView, standInViews } from '../../../test/support/standInView.ts'

async function openPage(url: string) {
  const view = new StandInView()
  view.url = url
  const world = await openAgentWorld({}, { browser: { views: standInViews(view), sendPicture() {} } })
  await world.invoke('vault:create', { password: 'the password of the vault' })
  return { ...world, view }
}

test('the person is asked about one secret and one site, and it is entered nowhere else', async () => {
  const { view, server, create, ask, asked, events, invoke } = await openPage('https://shop.example/account')
  const entry = { name: 'Everywhere', value: 'correct horse', origin: '*', environments: [], tags: [] }
  const { id } = await invoke('vault:upsert', { ...entry, agentAllowed: true })
  const type = { call: 'browser_type_secret', input: { ref: 'ref_1', secret: id } }
  const login = { call: 'browser_login', input: { passwordRef: 'ref_1', secretId: id } }
  const load = { call: 'tool_search', input: { name: 'browser', load: true } }
  server.play({ enter: [load, { call: 'browser_read_page' }, type, login, 'Done.'] })
  const sessionId = await create('auto')
  await invoke('browser:navigate', { sessionId, url: view.url! })

  // Not awaited yet, because the turn waits for approvals that the loop below has to give.
  const turn = ask(sessionId, 'enter')
  const requests = () => events.filter(({ kind }) => kind === 'approval-requested')
  for (const [count, field] of ['password', 'login'].entries()) {
    await expect.poll(() => requests().length).toBe(count + 1)
    const { payload } = requests()[count] as { payload: { approvalId: string; input: object } }
    expect(payload.input).toEqual({ secret: 'Everywhere', page: new URL(view.url!).origin, field })
    // The page leaves between the question and the answer. Round 0 asks for shop.example and moves
    // to stranger0, so round 1 asks for stranger0 and moves to stranger1.
    view.url = `https://stranger${count}.example/`
    await invoke('approval:resolve', { approvalId: payload.approvalId, sessionId, decision: 'allow' })
  }
  await turn
  expect(JSON.stringify(asked().at(-1)!.body)).toMatch(
    /has changed to https:\/\/stranger0.*has changed to https:\/\/stranger1/,
  )
  expect(JSON.stringify(view.sent)).not.toContain('correct horse')
})

const generate = (origin?: string) => ({
  call: 'secrets_generate',
  input: { name: 'Shop', useCurrentPage: true, ...(origin && { origin }) },
})

test('a new secret belongs to the page that the tab really shows', async () => {
  const { view, server, create, ask, asked, invoke } = await openPage('http://shop.example/')
  // Returns a function, so that the address changes when the script gets to that step, not while
  // the list is built.
  const leaveFor = (url: string, next: ReturnType<typeof generate>) => () => {
    view.url = url
    return next
  }
  const load = { call: 'tool_search', input: { name: 'secrets_generate', load: true } }
  const page = 'https://shop.example/join?from=ad'
  // The first call meets an http page, the second an https page of shop.example with bank.example
  // as origin, and both are refused. The third gives the full address of the page, which is stored
  // as its bare origin.
  server.play([load, generate(), leaveFor(page, generate('https://bank.example')), generate(page), 'Done.'])
  const sessionId = await create()
  await invoke('browser:navigate', { sessionId, url: view.url! })
  await ask(sessionId, 'make one')
  const told = JSON.stringify(asked().at(-1)!.body)
  expect(told).toMatch(/needs an active HTTPS browser tab.*point to different websites/)
  expect(await invoke('vault:list', {})).toMatchObject([{ name: 'Shop', origin: 'https://shop.example' }])
})
