/*
 * Plays one long story, mostly through the window. Scripted agents work through a plan of three
 * tasks, a person lights the oven from the terminal, has a sign painted, undoes that and has it
 * painted again, ticks off a task after a restart, and commits. `ask` sets up the session and
 * tells when it is idle. The steps build on one another: the counts of the plan, the file "lit"
 * and the three files of the commit all come from earlier ones.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { McpServerEntry } from '@loomdesk/ipc/areas/mcp'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Application, Computer } from '../support/application.ts'
import { type Scripts, startModelServer } from '../support/modelServer/index.ts'
import { createRepository } from '../support/repository.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'
import { runCommand, send, undo } from './windowSteps.ts'

const mcpServer = fileURLToPath(import.meta.resolve('../support/mcpServer.ts'))

/**
 * The test looks for the sentences of the first two files in what the model is sent. The third
 * also keeps the command of the oven waiting for as long as it exists.
 */
const bakery = {
  'AGENTS.md': 'Prices are in cents.\n',
  '.agents/skills/price-tags/SKILL.md':
    '---\nname: price-tags\ndescription: Writes price tags\n---\nThe price comes first.\n',
  'prices.txt': 'bread 200\n',
}

const write = (path: string, text: string) => ({ call: 'editor', input: { path, new_text: text } })
const updatePlan = (...operations: object[]) => ({ call: 'plan_update', input: { operations } })
const task = (id: string, title: string, order: number) => ({ id, title, order, status: 'pending', type: 'task' })
/**
 * Gives only the id and what changes, so the task has to be in the plan already.
 */
const finish = (id: string) => updatePlan({ id, status: 'done' })

/** Ends when somebody has lit the oven, or when the bakery is gone because the test has failed. */
const HEAT_OVEN = 'while [ -e prices.txt ] && [ ! -e lit ]; do sleep 0.1; done; echo "220 degrees."'

/**
 * The keys are the words of the messages, and "find the hours" is the task given to the agent that
 * the first script spawns. After "This is my plan." the session is idle until the plan is told to
 * go on by itself. "Now we can bake." is heard only after the oven job has ended.
 */
const scripts: Scripts = {
  'prepare the opening': [
    { call: 'skills', input: { skill: 'price-tags' } },
    updatePlan(
      task('supplier', 'Ask the supplier', 0),
      task('hours', 'Write the hours', 1),
      task('oven', 'Heat the oven', 2),
    ),
    'This is my plan.',
    { call: 'tool_search', input: { name: 'supplier__echo', load: true } },
    { call: 'supplier__echo', input: { text: 'Flour comes at six.' } },
    finish('supplier'),
    'The supplier has answered.',
    { call: 'spawn_agent', input: { task: 'Find the hours', description: 'Opening hours' } },
    finish('hours'),
    'The hours are known.',
    { call: 'background_job', input: { name: 'Oven', command: HEAT_OVEN, completionMode: 'auto' } },
    finish('oven'),
    'The oven gets hot.',
    'Now we can bake.',
  ],
  'find the hours': [write('hours.txt', 'From seven.\n'), 'From seven.'],
  'paint a sign': [
    [write('sign.txt', 'Fresh bread\n'), updatePlan({ ...task('sign', 'Paint a sign', 3), status: 'done' })],
    'The sign is painted.',
  ],
  'paint it after all': [[write('sign.txt', 'Fresh bread\n'), finish('sign')], 'The sign is back.'],
}

test.skipIf(process.platform === 'win32')(
  'a day in a bakery: agents prepare it, a person lights the oven, changes their mind twice, and commits the work',
  async () => {
    // The test waits for a prompt that ends in "$" or "#", which a person's own shell may not
    // show.
    vi.stubEnv('SHELL', '/bin/sh')
    onTestFinished(() => void vi.unstubAllEnvs())
    const server = await startModelServer()
    onTestFinished(() => server.close())
    server.play(scripts)
    const computer = new Computer()
    const { folder, git } = createRepository(join(computer.folder, 'bakery'), bakery)
    const calls = join(computer.folder, 'calls')
    const morning = await computer.start()
    await connectModels(morning, server.url)
    const supplier: McpServerEntry = {
      name: 'supplier',
      transport: 'stdio',
      command: process.execPath,
      args: [mcpServer, calls],
    }
    await ask(morning, 'mcp:save', { servers: [supplier] })
    await ask(morning, 'session:create', { projectPath: folder, environmentId: 'local', mode: 'yolo' })
    let page = await open(morning)

    await send(page, 'Prepare the opening')
    await hear(morning, 'This is my plan.')
    // Requests without tools are passed over. The last one with tools was sent after the skill had
    // been read, so it holds both the instructions of the project and the text of the skill.
    const told = JSON.stringify(server.requests.findLast(({ body }) => body.tools)?.body)
    for (const text of ['Prices are in cents.', 'The price comes first.']) expect(told).toContain(text)

    await page.getByRole('button', { name: 'Plan: 0/3' }).click()
    await page.getByRole('switch', { name: 'Goes on by itself' }).click()
    await page.getByText('The oven gets hot.').waitFor()
    await page.getByText('3/3 done').waitFor()
    expect(readFileSync(calls, 'utf8')).toContain('echo')
    expect(readFileSync(join(folder, 'hours.txt'), 'utf8')).toBe('From seven.\n')

    await page.getByRole('tab', { name: 'Terminal' }).click()
    const screen = page.locator('.xterm-screen')
    // Waits for a prompt with nothing behind it, so that the shell is ready for what is typed.
    await expect.poll(() => screen.locator('.xterm-rows').textContent()).toMatch(/[#$] *$/)
    await screen.click()
    // The terminal is in the project folder, so this makes the file that HEAT_OVEN checks for
    // every tenth of a second. The job then ends by itself and the agent goes on.
    await page.keyboard.type('touch lit\r')
    await hear(morning, 'Now we can bake.')
    await page.keyboard.press('Control+Shift+T')

    const sign = join(folder, 'sign.txt')
    await send(page, 'Paint a sign')
    await hear(morning, 'The sign is painted.')
    await undo(page, 'Paint a sign')
    await expect.poll(() => existsSync(sign)).toBe(false)
    // The plan stood at four of four. Undoing takes the file away and leaves the task, no longer
    // done, which is why the next script only has to finish "sign".
    await page.getByRole('button', { name: 'Plan: 3/4' }).waitFor()
    await send(page, 'Paint it after all')
    await hear(morning, 'The sign is back.')
    expect(await page.getByText('The sign is painted.').count()).toBe(0)

    await createChecklist(page, 'Bakery', 'Every evening')
    await addTask(page, 'Sweep the floor')
    morning.process.kill('SIGTERM')
    // An exit code of 0 shows that the application ended in order and was not cut off by the
    // signal.
    expect(await morning.ended()).toBe(0)

    // The same computer, and so the same data: the checklist, the conversation and the plan have
    // to come back from the disk.
    page = await open(await computer.start())
    // On a busy machine, the browser may have lost which projects were open.
    const contents = page.getByRole('button', { name: 'Show what is in “Bakery”' })
    if ((await contents.getAttribute('aria-expanded')) === 'false') await contents.click()
    await page.getByRole('navigation').getByText('Every evening').click()
    await page.getByRole('checkbox', { name: 'Done: Sweep the floor' }).click()
    await page.getByRole('navigation').getByText('1/1').waitFor()
    await page.getByRole('navigation').getByText('Prepare the opening', { exact: true }).click()
    await page.getByText('The sign is back.').waitFor()
    await page.getByRole('button', { name: 'Plan: 4/4' }).waitFor()

    // These are "hours.txt" from the spawned agent, "lit" from the terminal and "sign.txt" from
    // the second painting.
    await page.getByRole('button', { name: '3 changed files' }).click()
    await page.getByRole('button', { name: 'Commit', exact: true }).click()
    await page.getByRole('dialog').getByRole('textbox').fill('Open the bakery')
    await page.getByRole('dialog').getByRole('button', { name: 'Commit' }).click()
    await page.getByText('Committed').waitFor()
    // Git puts an empty line between the subject and the names. Splitting at runs of line breaks
    // keeps it out of the list.
    expect(git('show', '--format=%s', '--name-only').split(/\n+/)).toEqual([
      'Open the bakery',
      'hours.txt',
      'lit',
      'sign.txt',
    ])
    expect(git('status', '--porcelain')).toBe('')
  },
)

/**
 * Reloads first, so that the window shows what has been set up through `ask` since it opened.
 */
async function open({ page }: Application): Promise<Page> {
  await page!.reload()
  return page!
}

/** Waits for the last words of a turn, and for its end: only then can it be undone. */
async function hear(application: Application, words: string): Promise<void> {
  await application.page!.getByText(words).waitFor()
  // An array has to match in length too, so this also says that there is exactly one session: the
  // spawned agent does not show up as another.
  await expect.poll(() => ask(application, 'session:list')).toMatchObject([{ state: 'idle' }])
}

async function createChecklist(page: Page, project: string, title: string): Promise<void> {
  await runCommand(page, 'New project…')
  await page.getByLabel('Name', { exact: true }).fill(project)
  await page.keyboard.press('Enter')
  // Needs the exact text: without it, upper and lower case are the same, and "Bakery" would also
  // match the folder "bakery" of the session.
  await page.getByRole('navigation').getByText(project, { exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'New checklist…' }).click()
  await page.getByRole('dialog').getByRole('textbox').fill(title)
  await page.keyboard.press('Enter')
}

/** Into a new list, where the field for it is open. */
async function addTask(page: Page, title: string): Promise<void> {
  await page.getByPlaceholder('What is to be done').fill(title)
  await page.keyboard.press('Enter')
  // Waits until the task is shown, because the application is told to end right after this.
  await page.getByRole('button', { name: title, exact: true }).waitFor()
}
