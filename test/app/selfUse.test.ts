/*
 * Lets a scripted agent change the settings of the application it runs in, and checks that the
 * person is asked before a change is made. Each step is alike: the test says something, the agent
 * calls a tool, `allow` answers the question in the page, and the agent's last words show that it
 * went on. The result is then read from the page, from a call or from what the model servers have
 * received. One server is the agent's own model; the other two are the provider's address before
 * and after it moves.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { allow } from './allow.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

/**
 * Looked for later in everything that the second address has received.
 */
const KEY = 'sk-pretend-0123456789'

/**
 * Gives two steps, one that loads the tool and one that calls it, to be spread into a script.
 */
const use = (call: string, input: object) => [
  { call: 'tool_search', input: { name: call, load: true } },
  { call, input },
]
const host = (url: string) => new URL(url).host

test('an agent sets the application up for its person, who decides about each change', async () => {
  const [server, local, other] = [await startModelServer(), await startModelServer(), await startModelServer()]
  onTestFinished(async () => {
    await Promise.all([server, local, other].map((one) => one.close()))
  })
  const computer = new Computer()
  const project = join(computer.folder, 'greeter')
  mkdirSync(project)
  const application = await computer.start()
  const page = application.page!
  await connectModels(application, server.url)
  const { id: sessionId } = await ask(application, 'session:create', {
    projectPath: project,
    environmentId: 'local',
    mode: 'auto',
    title: 'Set up',
  })
  const say = (text: string) => ask(application, 'session:send', { sessionId, text })
  await page.getByRole('button', { name: 'Set up' }).first().click()

  server.play({
    'Use my local server': [
      ...use('providers_upsert', { name: 'Local', baseUrl: local.url, apiKey: KEY }),
      ...use('providers_test', { provider: 'Local' }),
      'It works.',
    ],
    'It has moved': [...use('providers_upsert', { provider: 'Local', baseUrl: other.url }), 'Moved.'],
    'In Spanish': [...use('loom_config', { action: 'set', key: 'language', value: 'es' }), 'Hecho.'],
    'Take it back': [...use('loom_config', { action: 'undo' }), 'It stays.'],
  })

  await say('Use my local server')
  await allow(page, `Add Local at ${host(local.url)}?`)
  await page.getByText('It works.').waitFor()
  await page
    .getByRole('button', { name: /pretend/ })
    .last()
    .click()
  await page.getByText('loca1-pretend-large').waitFor()
  await page.keyboard.press('Escape')

  // Counted before the move, so that only requests made after this point can show that the new
  // address is in use.
  const known = other.requests.length
  await say('It has moved')
  await allow(page, `Use Local at ${host(other.url)}, without its stored key?`)
  await page.getByText('Moved.').waitFor()
  // Must come before the next check, which would prove nothing if no request had arrived.
  await expect.poll(() => other.requests.length).toBeGreaterThan(known)
  expect(JSON.stringify(other.requests)).not.toContain(KEY)

  await say('In Spanish')
  await allow(page, 'Change the language?')
  await page.getByText('Hecho.').waitFor()
  // The person changes the language after the agent did. The undo then finds “en” where the agent
  // had left “es”, and leaves it alone, so there is no question to allow this time.
  await ask(application, 'config:set', { key: 'language', value: 'en' })
  await say('Take it back')
  await page.getByText('It stays.').waitFor()
  // The last request carries the result of the tool back to the model, so this is what the agent
  // was told.
  expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('Somebody has changed it since')

  const order = {
    name: 'Builds',
    description: 'Looks through the failed builds',
    scheduleText: 'weekdays at 8:15',
    timezone: 'Europe/Madrid',
    tasks: [{ kind: 'inspect', objective: 'Know which builds have failed' }],
    tools: ['read_files', 'run_commands'],
  }
  // The model's reading of “weekdays at 8:15”: minute 15, hour 8, any day of the month, any month,
  // Monday to Friday.
  const understood = { cronPattern: '15 8 * * 1-5', scheduleLabel: 'Every weekday at 8:15' }
  server.play({
    'Look at the builds each morning': [...use('scheduler_create', order), 'It runs by itself.'],
    'Have tests written': [...use('session_create', { title: 'Tests' }), 'It is ready.'],
    // Another question, in a conversation of its own.
    '*': [JSON.stringify(understood)],
  })
  await say('Look at the builds each morning')
  const card = page.getByRole('region', { name: 'Make the automation “Builds”?' })
  // What the person must be able to see before they decide: when it runs, where, what it does and
  // with which tools. The pattern for the next run fits both “8:15” and “08:15”.
  const lines = [
    understood.scheduleLabel,
    /^Next run: .*8:15/,
    project,
    order.tasks[0]!.objective,
    /Read files, Run commands/,
  ]
  for (const line of lines) await card.getByText(line).waitFor()
  await allow(page, 'Make the automation “Builds”?')
  await page.getByText('It runs by itself.').waitFor()
  // The pattern and the label that the model gave are the ones that were stored.
  expect(await ask(application, 'scheduler:list', {})).toMatchObject([{ name: 'Builds', ...understood, enabled: true }])

  // Whatever the defaults are, a session is as careful as the one that has started it.
  await ask(application, 'config:set', { key: 'defaultMode', value: 'yolo' })
  // The default is now the freest mode and this session the strictest, so the new session shows
  // which of the two it follows.
  await ask(application, 'session:setMode', { sessionId, mode: 'ask' })
  await say('Have tests written')
  await allow(page, 'Start a session in greeter: Tests?')
  await page.getByText('It is ready.').waitFor()
  const made = (await ask(application, 'session:list')).find(({ title }) => title === 'Tests')!
  // With `wait`, the call ends only when the other session has answered. The id is known only now,
  // which is why this script is played so late.
  const prompt = { sessionId: made.id, text: 'Write the tests', wait: true }
  server.play({
    'Go on': [...use('session_prompt', prompt), 'I have read it.'],
    'Write the tests': [{ call: 'read_files', input: { files: [{ path: 'greeter.js' }] } }, 'Seven are written.'],
  })
  await say('Go on')
  await allow(page, 'Give “Tests” something to do?')
  await page.getByRole('button', { name: 'Tests' }).first().click()
  // Asked in the new session, for merely reading a file: it has taken the mode “ask” from the
  // session that made it, and not the default.
  await allow(page, 'Read files?')
  await page.getByText('Seven are written.').waitFor()
  await page.getByRole('button', { name: 'Set up', exact: true }).last().click()
  await page.getByText('I have read it.').waitFor()
  // The answer of the other session has come back to the first agent as the result of its call.
  expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('Seven are written.')
})
