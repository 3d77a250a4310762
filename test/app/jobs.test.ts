/*
 * An agent starts three background jobs, the application is closed in an orderly way, and a second
 * start finds them again. The person reads the whole output of one job, stops it, and deletes the
 * session with the others still running. Process ids that two of the jobs write into the project
 * let the test look at the processes without asking the application.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { processExists } from '@loomdesk/engine-shared/storage'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

const start = (name: string, command: string) => ({ call: 'background_job', input: { name, command } })

test.skipIf(process.platform === 'win32')(
  'a server goes on while the application is closed, and a person reads, stops and deletes what runs',
  async () => {
    const server = await startModelServer()
    onTestFinished(() => server.close())
    const clock = 'i=0; while :; do i=$((i + 1)); echo "tick $i."; sleep 0.1; done'
    // The shell ignores TERM, so this job ends only by a signal that can't be ignored.
    const stubborn = "trap '' TERM; while :; do sleep 0.1; done"
    // $$ is the id of the job's own shell. Hill writes none, so the process list and the jobs
    // folder at the end have to account for it.
    server.play([
      [start('Clock', `echo $$ > clock; ${clock}`), start('Rock', `echo $$ > rock; ${stubborn}`), start('Hill', clock)],
      'They run.',
    ])
    const computer = new Computer()
    const projectPath = join(computer.folder, 'shop')
    mkdirSync(projectPath)
    const readPid = (file: string) => Number(readFileSync(join(projectPath, file), 'utf8'))
    const first = await computer.start()
    await connectModels(first, server.url)
    const session = { projectPath, environmentId: 'local', mode: 'yolo' } as const
    const { id: sessionId } = await ask(first, 'session:create', session)
    await ask(first, 'session:send', { sessionId, text: 'Start' })
    await first.page!.getByRole('navigation').getByText('Start', { exact: true }).click()
    await first.page!.getByText('They run.').waitFor()
    // The agent may finish its answer before the shell has written its id, which is needed further
    // down.
    await vi.waitUntil(() => existsSync(join(projectPath, 'rock')), 60_000)
    first.process.kill('SIGTERM')
    await first.ended()
    expect(processExists(readPid('clock'))).toBe(true)

    const second = await computer.start()
    const page = second.page!
    await page.getByRole('navigation').getByText('Start', { exact: true }).click()
    await page.keyboard.press('Control+K')
    await page.getByRole('option', { name: 'Background jobs' }).click()
    const panel = page.getByRole('complementary')
    await panel.getByRole('button', { name: /Clock/, expanded: false }).click()
    const output = panel.getByRole('group', { name: 'Output of Clock' })
    await output.getByText('tick 1.').waitFor()
    const ticks = (await output.innerText()).trim().split('\n')
    // The lines must begin at 1 and have no gap: three lines have to be tick 1., tick 2. and tick
    // 3. That includes what was written while the application was closed.
    expect(ticks).toEqual(ticks.map((_, index) => `tick ${index + 1}.`))

    await panel.getByRole('button', { name: 'Stop Clock' }).click()
    await expect.poll(() => processExists(readPid('clock')), { interval: 20 }).toBe(false)
    await page.getByRole('article').getByText('Clock').waitFor()

    await ask(second, 'session:delete', { sessionId })
    // Not polled, unlike the stop above: when the deletion answers, the stubborn process has to be
    // gone already.
    expect(processExists(readPid('rock'))).toBe(false)
    expect(computer.listProcesses(join(computer.dataDir, 'background-jobs'))).toEqual([])
    expect(readdirSync(join(computer.dataDir, 'background-jobs', 'jobs'))).toEqual([])
  },
)
