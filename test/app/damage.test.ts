/*
 * Lets one computer do real work in two sessions, then repeats for the files in its data folder:
 * copy the folder to another computer, cut that one file in half, start the application on the
 * copy, and write down what became of the file and what the application can no longer do.
 * workInTwoSessions makes the data and ends the application before anything is copied, and
 * findLosses asks for what the work had left. Four computers share one list of files. The fates
 * are compared as one record, so a file that newly turns up in the folder fails the test until it
 * has a line.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, rmSync, statSync, truncateSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { expect, test, vi } from 'vitest'
import { type Application, Computer } from '../support/application.ts'
import { startModelServer } from '../support/modelServer/index.ts'
import { ask } from './ask.ts'
import { connectModels } from './connectModels.ts'

test.skipIf(process.platform === 'win32')(
  'a file cut in half costs only what stood in it, and is kept',
  async ({ onTestFinished }) => {
    const server = await startModelServer()
    onTestFinished(() => server.close())
    // "Done." and "Next." are the words that findLosses looks for in the conversations, and the
    // single operation of plan_update leaves the one item that it expects in a plan.
    server.play({
      work: [
        [
          { call: 'run_commands', input: { commands: ['true'] } },
          { call: 'plan_update', input: { operations: [{ id: 'a', title: 'A', status: 'done', type: 'task' }] } },
        ],
        'Done.',
      ],
      next: ['Next.'],
      '*': ['Title'],
    })
    const computer = new Computer()
    computer.useStandInBrowser()
    // Files with the id of the second session in their name are not cut. Its conversation, turns
    // and plan are still checked, to show that damage to the first does not spread.
    const [first, second] = await workInTwoSessions(computer, server.url)

    const fates: Record<string, string> = {}
    // One profile stands for those that come with the application. Only some machines need a "distinct-id". Copies of what the
    // account service has are read when there is time for it.
    const files = listFiles(computer.dataDir).filter(
      (file) =>
        !file.includes(second) && !/^logs|^crash-dumps|^project-lists|distinct-id$|^agents.(?!review)/.test(file),
    )
    // Four of these run at once. `pop` takes a file off the list with no `await` in between, so no
    // two computers get the same one, and whichever is done sooner takes the next.
    const damageInTurn = async (victim: Computer) => {
      for (let file = files.pop(); file !== undefined; file = files.pop()) {
        // Starts again from the whole folder. Otherwise the file cut before, and the session and
        // messages that findLosses adds, would still be there in the next round.
        rmSync(victim.dataDir, { recursive: true, force: true })
        // The logs stay behind, so a file that the first computer mentioned does not count as
        // named by this one.
        cpSync(computer.dataDir, victim.dataDir, { recursive: true, filter: (path) => !path.endsWith('logs') })
        // The key lies outside the data folder. Without it, what was encrypted on the first
        // computer could not be read, and the cut would be blamed for that.
        cpSync(join(computer.appDataDir, 'encryption-key.json'), join(victim.appDataDir, 'encryption-key.json'))
        const path = join(victim.dataDir, file)
        // A file of 101 bytes keeps its first 50.
        truncateSync(path, Math.floor(statSync(path).size / 2))
        const application = await victim.start()
        const lost = await findLosses(application, [first, second])
        await application.kill()
        const isNamed = victim.readLog().includes(file)
        // A copy ending in ".corrupt-0" means that the application has moved the damaged file
        // aside. Whether the log names the file is told only in that case: "in place" says nothing
        // about it.
        const fate = existsSync(`${path}.corrupt-0`) ? `kept${isNamed ? ' and named' : ''}` : 'in place'
        // Ids differ from run to run, and one path can hold the id twice, as in
        // "sessions/first/first.json".
        fates[file.replaceAll(first, 'first')] = lost.length > 0 ? `${fate}, without ${lost.join(', ')}` : fate
      }
    }
    const victims = Array.from({ length: 4 }, () => new Computer())
    for (const victim of victims) victim.useStandInBrowser()
    await Promise.all(victims.map(damageInTurn))
    const whole = 'kept and named'
    // The computers finish in no fixed order, which does not matter to `toEqual`. A file that is
    // missing here or one too many does.
    expect(fates).toEqual({
      'access-log.json': whole,
      'account.db': whole,
      'account.db.backup': 'in place',
      'agents/review.yml': 'in place',
      'automations.db': whole,
      'automations.db.backup': 'in place',
      'away/first.json': whole,
      'background-jobs/background-jobs.db': whole,
      'config.json': whole,
      'config.json.last-good': 'in place',
      'folders.json': whole,
      'ollama-catalog.json': `${whole}, without the local model`,
      // Each line stands for itself.
      'permission-audit.jsonl': 'in place',
      'plans/first.json': `${whole}, without the plan of the first`,
      // It asks for its password again.
      'secrets.json': `${whole}, without the vault`,
      'session-surfaces/contract.json': whole,
      'session-surfaces/session-first.json': whole,
      'sessions.db': whole,
      'sessions.json': whole,
      // The database holds the same.
      'sessions/first/first.json': 'in place',
      'sessions/first/first.messages.json': `${whole}, without the first conversation`,
      'turns/first.json': `${whole}, without the turns of the first`,
      [findVault(computer)]: 'in place, without the vault',
      'workflows.json': `${whole}, without the workflow`,
    })
  },
)

async function workInTwoSessions(computer: Computer, baseUrl: string): Promise<[string, string]> {
  const application = await computer.start()
  await connectModels(application, baseUrl, 'sk-pretend')
  await ask(application, 'config:set', { key: 'language', value: 'es' })
  const projectPath = join(computer.folder, 'project')
  mkdirSync(projectPath)
  // Returns when the turn can be read back, because findLosses later expects exactly one in each
  // session.
  const work = async () => {
    const session = { projectPath, environmentId: 'local', mode: 'yolo' } as const
    const { id: sessionId } = await ask(application, 'session:create', session)
    await ask(application, 'session:send', { sessionId, text: 'work' })
    await vi.waitUntil(async () => (await ask(application, 'session:readTurns', { sessionId })).length > 0, 60_000)
    return sessionId
  }
  const sessions = [await work(), await work()] as [string, string]
  const steps = [{ id: 'a', kind: 'inspect', objective: 'Look', maxIterations: 1 } as const]
  const workflow = { id: 'ship', version: 1, name: 'Ship', profileId: 'session', modelId: 'session', steps }
  await ask(application, 'workflow:save', workflow)
  await ask(application, 'vault:create', { password: 'a long password' })
  await ask(application, 'ollama:catalogAdd', { name: 'mine' })
  // As every page does, and the answer is kept.
  await ask(application, 'project:list', { organizationId: 'local' })
  // Waits for the process to be gone, so that nothing writes to the folder while it is listed and
  // copied.
  application.process.kill('SIGTERM')
  await application.ended()
  return sessions
}

/**
 * Names what is lost, in the order of the checks, or gives an empty list. A request that fails
 * counts like a wrong answer and does not stop the checks after it. A missing turn in the first
 * session gives "the turns of the first", which ends up behind "without" in the fate.
 */
async function findLosses(application: Application, sessions: readonly string[]): Promise<string[]> {
  const lost: string[] = []
  const check = async (name: string, isThere: () => Promise<boolean>) => {
    if (!(await isThere().catch(() => false))) lost.push(name)
  }
  await check('settings', async () => (await ask(application, 'config:get', { key: 'language' })) === 'es')
  await check('the workflow', async () => (await ask(application, 'workflow:list')).length === 1)
  await check('the local model', async () =>
    (await ask(application, 'ollama:catalog')).some(({ name }) => name === 'mine'),
  )
  // An answer is enough here, even an empty list: nothing was ever put into the vault.
  await check('the vault', () => ask(application, 'vault:list', {}).then(() => true))
  await check('new sessions', async () => {
    const { id } = await ask(application, 'session:create', { projectPath: tmpdir(), environmentId: 'local' })
    return (await ask(application, 'session:list')).some((session) => session.id === id)
  })
  for (const [index, sessionId] of sessions.entries()) {
    const name = index === 0 ? 'first' : 'second'
    const readTexts = async () => JSON.stringify(await ask(application, 'session:readMessages', { sessionId }))
    await check(`the ${name} conversation`, async () => (await readTexts()).includes('Done.'))
    await check(
      `the turns of the ${name}`,
      async () => (await ask(application, 'session:readTurns', { sessionId })).length === 1,
    )
    await check(
      `the plan of the ${name}`,
      async () => (await ask(application, 'session:planGet', { sessionId })).items.length === 1,
    )
    // Has to be the last check of a session: it sends a message, and the check of the turns above
    // counts exactly one. If no answer comes within a minute, the wait throws and `check` notes a
    // loss.
    await check(`answers in the ${name}`, async () => {
      await ask(application, 'session:send', { sessionId, text: 'next' })
      return vi.waitUntil(async () => (await readTexts()).includes('Next.'), 60_000)
    })
  }
  return lost
}

/** Its name comes from the account. */
function findVault({ dataDir }: Computer): string {
  return readdirSync(dataDir).find((name) => name.startsWith('vault-')) ?? ''
}

/**
 * Paths are relative to the folder and include those in subfolders, such as "away/first.json". The
 * folders themselves are left out.
 */
function listFiles(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)))
}
