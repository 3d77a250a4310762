/*
 * Plays one long story through the window of a running application, day by day, with scripted
 * model servers, a supplier's site and a pretended desktop. `openWorld` builds the surroundings
 * and writes the settings before the application starts. The answers of the models are chosen by
 * what the person asks, and promises and a flag hold some of them back until the window is in the
 * right state. The days depend on each other: the session of Tuesday is forked on Friday, and the
 * automation of Monday fails until Sunday.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import type { RequestListener } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { PretendDesktop } from '@loomdesk/desktop-shell/pretendDesktop'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Computer } from '../support/application.ts'
import { type Answer, type AnswerPart, type ModelRequest, startModelServer } from '../support/modelServer/index.ts'
import { CERTIFICATE_PATH, startModelRegistry, startOllamaServer } from '../support/ollama/index.ts'
import { useFolder } from '../support/folder.ts'
import { hasFocus } from '../support/hasFocus.ts'
import { createRepository } from '../support/repository.ts'
import { act } from './act.ts'
import { allow } from './allow.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'
import { serveExampleSites } from './exampleSites.ts'
import { runCommand, send } from './windowSteps.ts'

/**
 * Typed into the vault, expected by the supplier's site, and looked for at the end in all that the
 * models and the log have received.
 */
const PASSWORD = 'correct horse!'
const MASTER_PASSWORD = 'the password of the vault'

test.runIf(process.platform === 'linux')(
  'a week in a bakery: agents fetch orders, draw, share a plan and work by the clock, with and without a window',
  async () => {
    const { computer, desktop, ollama, registry, server } = await openWorld()
    const { folder, git } = createRepository(join(computer.folder, 'bakery'), { 'prices.txt': 'bread 200\n' })
    // Read at each request, not when the script is set up, so runs of the automation fail until
    // Sunday turns it off.
    let areOrdersLocked = true
    // Keeps the agent from adding its box until the person is in the middle of naming theirs.
    const hasBegunBox = Promise.withResolvers<void>()
    // Holds the three agents of the plan until the window has closed, so their files are written
    // without it.
    const hasClosedWindow = Promise.withResolvers<void>()
    // Keys are the prompts in small letters, and the items of a list answer the requests of a
    // conversation one after the other. The agents of the plan get theirs from `*`, as their
    // prompts match no other key.
    server.play({
      'good morning': ['Good morning, Ana.'],
      'look through the orders': [
        () => (areOrdersLocked ? { fail: 400, message: 'The orders are locked.' } : 'All orders are there.'),
      ],
      'bring me the orders': [
        load('browser', 'secrets_list', 'create_artifact', 'artifacts'),
        { call: 'browser_navigate', input: { url: 'https://supplier.example/' } },
        { call: 'browser_read_page' },
        { call: 'secrets_list', input: {} },
        signIn,
        { call: 'browser_read_page' },
        { call: 'create_artifact', input: { artifact: { format: 'xlsx', title: 'Orders', sheets: [january] } } },
        { call: 'artifacts', input: { action: 'create', title: 'Report', content: '<p>200 loaves</p>' } },
        'The report stands beside us.',
      ],
      'draw how a loaf is made': [
        load('flowboard_create_node'),
        (request) => [{ wait: hasBegunBox.promise }, addBox(request)],
        'I have added a box.',
      ],
      'prepare the opening': [0, 1, 2].map((step) =>
        doTask(step, hasClosedWindow.promise, [plan, 'The plan is ready.']),
      ),
      'where are the orders?': [
        ({ turns }) => (turns[0]!.text.includes('The report stands') ? 'They stand in the report.' : 'What orders?'),
      ],
      'why is the oven cold?': ['Nobody has lit it.'],
      '*': [0, 1, 2].map((step) => doTask(step, hasClosedWindow.promise)),
    })
    const application = await computer.start()
    await desktop.seeIcon()
    await connectModels(application, server.url)
    await ask(application, 'folder:add', { path: folder })
    let page = application.page!
    // Takes `page` at each call, so it still works after Thursday has put a new window in its
    // place.
    const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click()
    const choose = async (menu: string, entry: string) => {
      await press(menu)
      await page.getByRole('menuitem', { name: entry }).click()
    }
    const fill = async (fields: Record<string, string>) => {
      for (const [label, value] of Object.entries(fields)) await page.getByLabel(label, { exact: true }).fill(value)
    }

    computer.story.push('Monday: an automation is to run each minute.')
    await send(page, 'Good morning')
    await page.getByText('Good morning, Ana.').waitFor()
    await choose('Local account', 'Automations')
    await press('New automation')
    // The time is given in words. The request that turns it into a cron pattern carries no tools,
    // and `doTask` answers it with `* * * * *`.
    await fill({ Name: 'Orders', When: 'every minute', 'What you ask the agent': 'Look through the orders' })
    await press('Save')
    await allow(page, 'Make the automation “Orders”?')
    await page.getByRole('button', { name: 'Run now' }).waitFor()

    computer.story.push('Tuesday: an agent signs in with a secret, and keeps what it reads.')
    await page.keyboard.press('Control+,')
    await press('Vault')
    await fill({ 'Master password': MASTER_PASSWORD, 'Master password once more': MASTER_PASSWORD })
    await press('Create the vault')
    await press('I have kept it')
    await press('Add a secret')
    await fill({ Name: 'Supplier', 'User name': 'ana', Secret: PASSWORD, Website: 'supplier.example' })
    // The agent's `secrets_list` and its sign-in further down rely on this switch.
    await page.getByRole('switch', { name: 'Agents may use it' }).click()
    await press('Save')
    await press('Back to workspace')
    await press('New session')
    await send(page, 'Bring me the orders')
    // The two questions come in the order of the scripted calls: first the navigation, then the
    // sign-in.
    await allow(page, 'Open this page?')
    await allow(page, 'Enter a secret in a page?')
    await page.getByText('The report stands beside us.').waitFor()
    await press('Make a PDF')
    await page.getByText(/^report-\w+\.pdf$/).waitFor()
    const artifacts = join(folder, 'docs', 'artefactos')
    const pdf = readdirSync(artifacts).find((name) => name.endsWith('.pdf'))!
    // Latin-1 turns each byte into one character, so the signature at the start of a binary file
    // can be matched as text.
    expect(readFileSync(join(artifacts, pdf), 'latin1')).toMatch(/^%PDF/)
    const sessions = await ask(application, 'session:list')
    const { id: sessionId } = sessions.find(({ title }) => title === 'Bring me the orders')!
    const { sheets } = await ask(application, 'documents:readSpreadsheet', { sessionId, path: 'Orders.xlsx' })
    // The headers come back as the first row: Bread and Loaves, then Rye 120, then Wheat 80. The
    // amounts have to be numbers still.
    expect(sheets).toMatchObject([{ rows: [january.headers, ...january.rows] }])

    computer.story.push('Wednesday: a person and an agent draw on one board.')
    await runCommand(page, 'New project…')
    await fill({ Name: 'Opening' })
    await page.keyboard.press('Enter')
    await press('New flowboard')
    await page.getByRole('dialog').getByRole('textbox').fill('A loaf')
    await page.keyboard.press('Enter')
    await page.getByText('Add a box, or begin with a template.').waitFor()
    await send(page, 'Draw how a loaf is made')
    await choose('Add a box', 'Ellipse')
    // Half a name is typed, then the agent's box arrives, then the rest follows. Only if the field
    // keeps its focus and its text does the box end up as Knead.
    await page.keyboard.type('Kne')
    hasBegunBox.resolve()
    await page.getByText('I have added a box.').waitFor()
    await page.keyboard.type('ad')
    await page.keyboard.press('Enter')
    // Sorted, because the order in which the boxes stand in the page does not matter here.
    const boxes = async () => (await page.locator('.react-flow__node').allInnerTexts()).toSorted()
    await expect.poll(boxes).toEqual(['Bake', 'Knead'])

    computer.story.push(
      'Thursday: three agents work on a plan, while the person edits their folder and closes the window.',
    )
    await press('New session')
    await press('Use the folder itself')
    await press('Ultradesk')
    await page.getByRole('switch', { name: 'Ultradesk' }).click()
    await page.keyboard.press('Escape')
    // Closing the menu by Escape has to give the focus back to the button that opened it.
    await expect.poll(() => hasFocus(page.getByRole('button', { name: 'Ultradesk' }))).toBe(true)
    await send(page, 'Prepare the opening')
    await press('Continue now')
    // All three have to be at work, and waiting, before the window closes.
    await page.getByText('3 agents at work').waitFor()
    // The person's own change is left uncommitted while the agents commit to the same repository.
    writeFileSync(join(folder, 'prices.txt'), 'bread 250\n')
    await page.close()
    await expect.poll(() => desktop.notifications.map(({ title }) => title)).toContain('LoomDesk is still running')
    hasClosedWindow.resolve()
    // Gives subjects and file names as one sorted list, so the three files may come in any order
    // and in any number of commits.
    const commits = () => git('log', '--format=%s', '--name-only').split(/\n+/).toSorted()
    await expect.poll(commits).toEqual(expect.arrayContaining(['hours.txt', 'menu.txt', 'sign.txt']))
    // The person's edit is the sole difference from the last commit: the agents have neither
    // committed it nor undone it, and their own files stand as committed.
    await expect.poll(() => git('diff', 'HEAD', '--name-only')).toBe('prices.txt')
    expect(await computer.launch().ended()).toBe(0)
    page = await application.connect()
    await press('Plan: 3/3')

    computer.story.push('Friday: a conversation goes on in two others, and is found again.')
    await page.getByRole('navigation').getByText('Bring me the orders').click()
    await choose('More', 'Fork this conversation')
    await page.getByText('Goes on from').waitFor()
    await choose('More', 'Hand over to a new session')
    await page.getByText(/^The agent works in/).waitFor()
    // The model answers well only if the first turn it receives contains `The report stands`. So
    // the new session must have been handed the earlier conversation, or the answer would be `What
    // orders?`.
    await send(page, 'Where are the orders?')
    await page.getByText('They stand in the report.').waitFor()
    await page.getByRole('navigation').getByText('Where are the orders').waitFor()
    await runCommand(page, '(fork)')
    await page.keyboard.press('Control+F')
    await page.keyboard.type('beside us')
    // The fork has brought the earlier answer along, and the search has to find it exactly once.
    await page.getByText('1 of 1').waitFor()

    computer.story.push('Saturday: a model is downloaded, and works without the internet.')
    await choose('Local account', 'Local models')
    await press('Add an Ollama server')
    await fill({ Address: ollama.url })
    await page.keyboard.press('Enter')
    await press(/^Manage local models/)
    await page.getByPlaceholder('Name of a model').fill('qwen3:4b')
    await page.getByText(/^Found at .* 2\.5 GB$/).waitFor()
    await page.keyboard.press('Enter')
    await page.getByRole('tab', { name: 'Installed 1' }).waitFor()
    // From here on the registry fails, so the chat has to do with the model that is already
    // installed.
    registry.isBroken = true
    await press('New session')
    await press(/^Model: /)
    await page.getByText('qwen3:4b').click()
    await send(page, 'Why is the oven cold?')
    await page.getByText('Nobody has lit it.').waitFor()
    // The Ollama server passes its chats on to the same scripted server, so the text of the answer
    // alone would not prove which way the request went.
    expect(ollama.chats.map(({ model }) => model)).toContain('qwen3:4b')

    computer.story.push('Sunday: the automation has failed at its minute, and runs again.')
    await choose('Local account', 'Automations')
    await page.getByRole('button', { name: 'Last run failed 1' }).click()
    await page.getByText('Orders', { exact: true }).click()
    await page
      .getByText(/The orders are locked/)
      .first()
      .waitFor()
    // Must be off before the run is started, since the answer looks at it when the request
    // arrives.
    areOrdersLocked = false
    await page.getByRole('button', { name: 'Run again' }).first().click()
    await allow(page, 'Run the automation “Orders” now?')
    await page.getByText('went fine').first().waitFor()
    // The agent has signed in with the password, and yet it may appear neither in a request to a
    // model nor in the log.
    expect(JSON.stringify(server.requests) + computer.readLog()).not.toContain(PASSWORD)
  },
)

/** A desktop with a panel, a supplier's site, and servers for models, of which one gets its models from a registry. */
async function openWorld() {
  const desktop = await PretendDesktop.start(useFolder())
  // The browser ends with it, and has to show first what has failed.
  onTestFinished(() => desktop.end())
  desktop.openPanel()
  const computer = new Computer()
  // Set before the start, so that the application finds this desktop's bus.
  computer.sessionBus = desktop.address
  await serveExampleSites(computer.folder, supplier)
  // Node reads this variable when a process starts, so it has to be set before the application is
  // launched. It does not change the process of the tests.
  vi.stubEnv('NODE_EXTRA_CA_CERTS', CERTIFICATE_PATH)
  const [server, registry] = await Promise.all([startModelServer(), startModelRegistry()])
  // Comes after the other two because it needs the address of the model server.
  const ollama = await startOllamaServer({ chatsAt: server.origin, contextWindow: 32_768 })
  onTestFinished(async () => {
    await Promise.all([server.close(), registry.close(), ollama.stop()])
  })
  const config = join(computer.dataDir, 'config.json')
  const settings = { 'ollama.registryHost': registry.host, 'ollama.hubUrl': registry.hubUrl, defaultMode: 'auto' }
  // Keeps the settings that the file already holds and lets the new ones win. It has to be written
  // before the application starts.
  writeFileSync(config, JSON.stringify({ ...JSON.parse(readFileSync(config, 'utf8')), ...settings }))
  return { computer, desktop, ollama, registry, server }
}

/** Shows its orders to those who sign in. */
const supplier: RequestListener = async (request, response) => {
  // A request without a body yields null here, which is not the password, so a plain visit goes on
  // to the cookie and then to the form.
  const isSigningIn = new URLSearchParams(await text(request)).get('password') === PASSWORD
  response.setHeader('content-type', 'text/html')
  // Status 303 makes the browser fetch `/orders` by GET, now with the cookie, and that request
  // takes the next branch.
  if (isSigningIn) response.writeHead(303, { 'set-cookie': 'who=ana', location: '/orders' }).end()
  else if (request.headers.cookie?.includes('who=ana')) response.end('<title>Orders</title>Rye 120, wheat 80')
  else {
    // The labels are the names by which `signIn` refers to the fields. Just the password has a
    // `name`, so it is the one field the form sends.
    const fields = '<input aria-label="Name"><input aria-label="Password" name="password" type="password">'
    response.end(`<title>Supplier</title><form method="post">${fields}<button>Sign in</button></form>`)
  }
}

/**
 * Serves both as the input of the spreadsheet and as what is expected when it is read back.
 */
const january = {
  name: 'January',
  headers: ['Bread', 'Loaves'],
  rows: [
    ['Rye', 120],
    ['Wheat', 80],
  ],
}

/**
 * Makes one call for each name, all in a single answer: four names give four calls.
 */
const load = (...names: string[]) => names.map((name) => ({ call: 'tool_search', input: { name, load: true } }))

const signIn: Answer = (request) => {
  // The id is made by the application and cannot be scripted, so it is taken from the result of
  // the call just before, `secrets_list`. That call must stay directly ahead of this answer.
  const secretId = /"id": ?"([^"]+)"/.exec(request.turns.at(-1)!.results[0]!.text)?.[1]
  const login = act('browser_login', { usernameRef: 'Name', passwordRef: 'Password' }, { secretId })
  // What `act` returns may itself be a function of the request, and is then called at once.
  return typeof login === 'function' ? login(request) : login
}

/** On the board that the conversation belongs to. */
function addBox({ body }: ModelRequest): AnswerPart {
  // The prompt names the board somewhere in the request, so the whole body is searched as text.
  const flowboardId = /belongs to flowboard ([\w-]+)/.exec(JSON.stringify(body))?.[1]
  return { call: 'flowboard_create_node', input: { flowboardId, data: { label: 'Bake' }, position: { x: 0, y: 300 } } }
}

/**
 * Three tasks that each own one file, so the agents can work side by side without touching the
 * same path.
 */
const plan = {
  call: 'plan_update',
  input: {
    operations: ['hours', 'menu', 'sign'].map((id, order) => {
      // For `hours` this gives the title `Write the hours`, order 0 and the path `hours.txt`, the
      // same file that `doTask` writes for that id.
      return { id, title: `Write the ${id}`, order, status: 'pending', type: 'task', ownedPaths: [`${id}.txt`] }
    }),
  },
}

/**
 * The agents of a plan have a conversation each, which names the one that it is for. Every other one reviews what one has done.
 */
function doTask(step: number, mayWork: Promise<unknown>, own: readonly AnswerPart[] = []): Answer {
  return ({ body, turns }: ModelRequest) => {
    // The time of an automation.
    if (!body.tools) return '{"cronPattern":"* * * * *","scheduleLabel":"Every minute"}'
    // `Implement task [hours]` gives `Implement` and `hours`. Without a match both are undefined,
    // which marks the conversation as one that belongs to no task.
    const [, work, id] = /(Implement|Review) task \[(\w+)\]/.exec(turns[0]?.text ?? '') ?? []
    // For the session that makes the plan, step 0 is the plan and step 1 its closing words. Step 2
    // has no entry and falls back to a plain sentence.
    if (work === undefined) return own[step] ?? 'I have heard.'
    if (work === 'Review') return '{"status":"approved","summary":"Fine"}'
    // An implementing agent writes its file at step 0 and reports it at the next. A reviewer has
    // been answered above, at whichever step.
    if (step > 0) return '{"status":"ready_for_review","summary":"Done"}'
    return [{ wait: mayWork }, { call: 'editor', input: { path: `${id}.txt`, new_text: `The ${id}.\n` } }]
  }
}
