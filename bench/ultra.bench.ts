/*
 * Measures two costs of agents that work side by side: making a copy of a large repository for a
 * task, and carrying a plan of tasks through to the end. The first calls the worktree classes
 * directly and compares them with `git worktree add`. The second runs the whole application
 * against a scripted model that plays implementer and reviewer, once with a single task and once
 * with four.
 */
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { FolderStore } from '../src/main/folders/index.ts'
import { openBase } from '../src/main/service/index.ts'
import { TaskCopies } from '../src/main/worktrees/taskCopies.ts'
import { UnfinishedCopies } from '../src/main/worktrees/unfinishedCopies.ts'
import { WorktreeFolders } from '../src/main/worktrees/worktreeFolders.ts'
import { WorktreeManager } from '../src/main/worktrees/worktreeManager.ts'
import { type ModelRequest, startModelServer } from '../test/support/modelServer/index.ts'
import { createRepository } from '../test/support/repository.ts'
import { makeFolderOnDisk, type Measurement, time, timeByTurns } from './measure.ts'
import { openApplication } from './services.ts'
import { silentLog } from './silentLog.ts'

const FILES = 30_000
const TASK_SECONDS = 5

export const title = 'Several agents that work on one plan'

export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  try {
    // One after the other and in folders of their own, so that the two measurements do not share
    // the machine or their data.
    return [await measureCopy(join(folder, 'copies')), await measurePlan(join(folder, 'plan'))]
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

/** Each task waits for one before its agent begins. */
async function measureCopy(folder: string): Promise<Measurement> {
  const projectPath = join(folder, 'project')
  // The files spread over 300 folders of 100 each: number 601 becomes `part1/file601.txt` and
  // contains its own number.
  const { git } = createRepository(
    projectPath,
    Object.fromEntries(
      Array.from({ length: FILES }, (_, index) => [`part${index % 300}/file${index}.txt`, `${index}`]),
    ),
  )
  const dataDir = join(folder, 'data')
  mkdirSync(dataDir)
  const base = openBase({ dataDir, homeDir: join(folder, 'home'), host: 'desktop', log: silentLog })
  const folders = new WorktreeFolders({ ...base, folders: new FolderStore(base) })
  const manager = new WorktreeManager({ ...base, folders })
  const copies = new TaskCopies({ ...base, folders, manager, unfinished: new UnfinishedCopies(base) })
  const place = { projectPath, workspaceRoot: projectPath, sessionId: 's', itemId: 'task' }
  // Git refuses a branch or folder that exists already, so the round is part of both names. The
  // assignment ids differ by round as well, for example `s:task:00000003`. With a goal of 0.6, a
  // copy has to beat git clearly: 600 ms where git takes 1,000.
  const { copy, bare } = await timeByTurns(5, {
    bare: (round) => git('worktree', 'add', '--quiet', '-b', `bare${round}`, join(folder, `bare${round}`)),
    copy: (round) => copies.create({ ...place, assignmentId: `s:task:0000000${round}` }),
  })
  return {
    name: 'a copy of 30,000 files for a task',
    value: copy,
    unit: 'ms',
    baseline: { name: '`git worktree add`', value: bare },
    goal: { underTimes: 0.6 },
  }
}

/** Tasks that do not depend on each other. Their agents work, are reviewed, and bring their files to the branch. */
async function measurePlan(folder: string): Promise<Measurement> {
  await using server = await startModelServer()
  // The two entries answer an agent's successive requests: first the command to run, then, with
  // its result at hand, the report.
  server.play({ '*': [answer(true), answer(false)] })
  const application = await openApplication(folder, server.url)
  const { invoke, onEvent } = application
  createRepository(join(folder, 'project'))
  try {
    const work = async (ids: readonly string[]) => {
      const sessionId = await application.createSession()
      await invoke('session:setMode', { sessionId, mode: 'yolo' })
      // Each task owns a single path that is named after it, and its agent writes just that file,
      // so no two tasks claim the same one.
      const ops = ids.map((id) => ({
        op: 'add' as const,
        id,
        title: id,
        status: 'pending' as const,
        type: 'task' as const,
        ownedPaths: [id],
      }))
      await invoke('session:planUserEdit', { sessionId, ops })
      await invoke('session:setUltraMode', { sessionId, enabled: true })
      const done = Promise.withResolvers<void>()
      // Both runs use the same application, so events of other sessions are passed over. A blocked
      // task rejects the promise with the items as its message; otherwise the bench would wait for
      // an end that does not come.
      const leave = onEvent((event) => {
        if (event.kind !== 'session-work-updated' || event.sessionId !== sessionId) return
        const items = event.payload.items
        if (items.every(({ status }) => status === 'done')) done.resolve()
        if (items.some(({ status }) => status === 'blocked')) done.reject(new Error(JSON.stringify(items)))
      })
      // The session and its plan are ready by now and the listener is in place. The time runs from
      // switching the plan to automatic until its last task is done.
      const duration = await time(async () => {
        await invoke('session:planSetAuto', { sessionId, mode: 'auto' })
        await done.promise
      })
      leave()
      return duration
    }
    // The runs share a repository, so the four tasks have ids that differ from the first. Their
    // sleeps alone would add up to 20 s in a row against 5 s for one, which the goal of 1.5 times
    // rules out.
    const one = await work(['a'])
    const four = await work(['b', 'c', 'd', 'e'])
    return {
      name: `four tasks of ${TASK_SECONDS} s, until all are on the branch`,
      value: four / 1000,
      unit: 's',
      baseline: { name: 'one', value: one / 1000 },
      goal: { underTimes: 1.5 },
    }
  } finally {
    await application.close()
  }
}

/** Of agents and reviewers, and of the session's own agent, which hears of the end. */
const answer = (isFirst: boolean) => (request: ModelRequest) => {
  // The assignment in the first turn tells who is asking: `Implement task [b]` gives the phase
  // `Implement` and the id `b`. Without a match the empty array leaves both undefined, which is
  // the case of the session's own agent.
  const [, phase, id] = /(Implement|Review) task \[(\w+)\]/.exec(request.turns[0]?.text ?? '') ?? []
  // A reviewer is answered before `isFirst` is looked at, so it approves with its first request
  // and runs no command.
  if (phase === 'Review') return '{"status":"approved","summary":"Fine"}'
  if (phase === undefined) return 'I have heard.'
  if (!isFirst) return '{"status":"ready_for_review","summary":"Done"}'
  // For task `b` this becomes `sleep 5; echo b > b`: the pause stands for the work, and the file
  // is the one path that the task owns.
  return { call: 'run_commands', input: { commands: [`sleep ${TASK_SECONDS}; echo ${id} > ${id}`] } }
}
