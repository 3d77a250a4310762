/*
 * Lets a scripted agent sign in to a shop, move on to a forum and try to change the password
 * there, while the secrets stay in the vault. The model server plays the agent's calls and records
 * each request, so the test can check from there what the agent was told. The array from
 * startSignInSite shows what reached the sites, and the browser's files are searched once the
 * application has ended. The sites, the vault entries and the session must all be in place before
 * the message that starts the script.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { act } from './act.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'
import { startSignInSite } from './signInSite.ts'

const PASSWORD = 'correct horse!'

test('an agent signs in with a password that neither it nor a stranger gets, and a refused new one is taken back', async () => {
  const computer = new Computer()
  const arrived = await startSignInSite(computer.folder)
  const server = await startModelServer()
  onTestFinished(() => server.close())
  const application = await computer.start()
  await connectModels(application, server.url)
  await ask(application, 'vault:create', { password: 'the password of the vault' })
  // Both entries start with the same user name and password and differ only in name and origin.
  const shop = { environments: [], tags: [], agentAllowed: true, username: 'Anna Lee', value: PASSWORD }
  const { id } = await ask(application, 'vault:upsert', { ...shop, name: 'Shop', origin: 'https://www.shop.example' })
  const forum = { ...shop, name: 'Forum', origin: 'https://forum.example' }
  const { id: forumId } = await ask(application, 'vault:upsert', forum)

  const place = { projectPath: computer.folder, environmentId: 'local', mode: 'yolo' } as const
  const { id: sessionId } = await ask(application, 'session:create', place)
  const isShown = async (title: string) => {
    const { tabs } = await ask(application, 'browser:tabList', { sessionId })
    return tabs.some((tab) => tab.title === title)
  }
  /** The page goes on once it has the answer of its server. */
  const readOnce = (title: string) => () => [
    { wait: vi.waitUntil(() => isShown(title), 60_000) },
    { call: 'browser_read_page' },
  ]
  // The script runs when a message says "sign in". readOnce gives a function and not finished
  // steps, because its wait of up to 60 seconds must not begin while this list is being built.
  server.play({
    'sign in': [
      { call: 'tool_search', input: { name: 'browser', load: true } },
      { call: 'tool_search', input: { name: 'secrets_generate', load: true } },
      { call: 'browser_navigate', input: { url: 'https://www.shop.example/' } },
      { call: 'browser_read_page' },
      act('browser_type_secret', { ref: 'Name' }, { secret: 'Shop' }),
      { call: 'browser_read_console' },
      act('browser_login', { usernameRef: 'Name', passwordRef: 'Password' }, { secretId: id }),
      readOnce('Forum'),
      { call: 'browser_screenshot' },
      { call: 'secrets_generate', input: { name: 'Forum', regenerate: true, useCurrentPage: true } },
      act('browser_type_secret', { ref: 'New password' }, { secret: 'Forum' }),
      act('browser_click', { ref: 'Change' }),
      readOnce('Refused'),
      'The forum has refused it.',
    ],
  })
  await ask(application, 'session:send', { sessionId, text: 'sign in' })
  // The refusal is what the last page read finds. Once it is in a request, that request carries
  // the whole conversation, and the results of all earlier calls can be taken from it.
  await expect.poll(() => JSON.stringify(server.requests.at(-1)?.body)).toContain('The new password is too long')
  const answers = server.requests.at(-1)!.turns.flatMap(({ results }) => results.map(({ text }) => text))
  // Counted from 0, the first four results belong to the two searches, the navigation and the
  // first page read. So 4 is the secret typed into the name field, 5 the console, 6 the login, 7
  // the forum page and 8 the screenshot. The two lookaheads accept the notices about both hosts in
  // either order.
  expect(answers.slice(4, 9)).toEqual([
    expect.stringContaining('not a password field'),
    'The console is empty.',
    expect.stringMatching(/"submitted"(?=.*kept from sending .* stranger\.example)(?=.*has sent .* socket\.example)/),
    expect.stringContaining('You are [REDACTED], and your password is [REDACTED]'),
    expect.stringContaining('sesión protegida'),
  ])
  // The vault already holds the generated password here, although the forum has refused it.
  const { value: refused } = (await ask(application, 'vault:reveal', { id: forumId })) as { value: string }
  // The list is exact, so a further POST to any host would fail it. URLSearchParams encodes the
  // password the way a form does, which matters when it contains special characters.
  expect(arrived.filter((request) => request.startsWith('POST'))).toEqual([
    `POST api.shop.example/sign-in ${JSON.stringify({ name: 'Anna Lee', password: PASSWORD })}`,
    'POST forum.example/enter token=4711',
    `POST forum.example/change ${new URLSearchParams({ new: refused })}`,
  ])
  expect(arrived.join('\n')).not.toContain('stranger')
  const seen = JSON.stringify(server.requests)
  // The requests are compared as JSON, where a quote or a backslash gets a backslash before it.
  // The generated password is therefore escaped alike, and slice drops the quotes that stringify
  // puts around it.
  for (const secret of [PASSWORD, btoa(PASSWORD), JSON.stringify(refused).slice(1, -1)])
    expect(seen).not.toContain(secret)

  const secrets = await ask(application, 'vault:list', {})
  // replacedAt tells when an earlier value gave way to a newer one. Restoring by it brings back
  // the password that the forum still accepts.
  const { replacedAt } = secrets.find((entry) => entry.id === forumId)!
  await ask(application, 'vault:restore', { id: forumId, replacedAt: replacedAt[0]! })
  expect(await ask(application, 'vault:reveal', { id: forumId })).toEqual({ value: PASSWORD })

  application.process.kill('SIGTERM')
  await application.ended()
  const partitions = join(computer.appDataDir, 'browser-partitions')
  const files = readdirSync(partitions, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  // latin1 turns every byte into one character, so binary files can be searched as well.
  const stored = files.map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'latin1')).join('\n')
  // In a form, the space becomes a plus, hence the second spelling. Comparing a boolean keeps the
  // contents of all these files out of the message of a failure.
  for (const form of [PASSWORD, 'correct+horse', refused]) expect(stored.includes(form)).toBe(false)
})
