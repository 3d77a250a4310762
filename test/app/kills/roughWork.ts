import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type ProviderMessage, withTimeout } from '@loomdesk/engine-shared'
import type { ChannelAnswer, ChannelArguments, ChannelName } from '@loomdesk/ipc'
import { vi } from 'vitest'
import type { Application, Computer } from '../../support/application.ts'
import { type ModelServer, startModelServer } from '../../support/modelServer/index.ts'
import { createRepository, gitIn } from '../../support/repository.ts'
import type { SmallDisk } from '../../support/smallDisk.ts'
import { ask } from '../ask.ts'
import { NOTEBOOK } from './lastingKinds.ts'
import { LastingThings } from './lastingThings.ts'
import { textOf } from './messageText.ts'
import { type CommonPlace, type Place, requireSuccess, VAULT_PASSWORD } from './place.ts'
import { HALF_AN_ANSWER, scriptsIn } from './scripts.ts'
import { Undertakings } from './undertakings.ts'

/** No answer may take longer, even on a busy machine. */
const PATIENCE_MS = 180_000

const OWN_FILE = 'mine.txt'

interface SentMessage {
  sessionId: string
  /** Its first line, like that of no other. */
  name: string
  /** What the model does with it. */
  script: string
  /** Absent while nothing is known, which is all that a killed application leaves. */
  outcome?: 'accepted' | 'refused'
  /** A stop drops what waits. */
  mayBeDropped?: true
  /** Its person has taken it back. */
  mayBeUndone?: true
}

/** Works with several agents at once, as chance decides, and knows afterwards what must not be lost. */
export class RoughWork {
  readonly #computer: Computer
  readonly #server: ModelServer
  readonly #random: () => number
  readonly #disk: SmallDisk | undefined
  readonly #project: string
  /** Copies are made of it. */
  readonly #repository: string
  readonly #sessions = new Map<string, 'there' | 'being deleted' | 'deleted'>()
  readonly #messages: SentMessage[] = []
  readonly #things: LastingThings
  /** The folders of the sessions that work in copies, each with a file that nobody has committed. */
  readonly #copies = new Map<string, string>()
  /** The projects that hold a session, by its id. They go together. */
  readonly #projects = new Map<string, { projectId: string; isUnwanted?: true; isDeleted: boolean }>()
  readonly #undertakings: Undertakings
  #common!: CommonPlace
  #application!: Application
  #hasEnded = false
  #hasQuit = false
  /** How many sessions are being created. */
  #creations = 0
  /** What ran when the application ended. */
  #leftProcesses: number[] = []
  /** A session whose agent was surely at work when the application ended. */
  #cutSession: string | undefined
  /** What that agent had said by then was safe. */
  #hasSpoken = false

  /** A disk that is given is full now and then. */
  static async begin(computer: Computer, seed: number, disk?: SmallDisk): Promise<RoughWork> {
    return new RoughWork(computer, await startModelServer({ pace: 2 }), createRandom(seed), disk)
  }

  private constructor(computer: Computer, server: ModelServer, random: () => number, disk?: SmallDisk) {
    this.#disk = disk
    this.#computer = computer
    this.#server = server
    this.#random = random
    this.#things = new LastingThings(random)
    this.#undertakings = new Undertakings(random)
    this.#project = join(computer.folder, 'project')
    mkdirSync(this.#project)
    writeFileSync(join(this.#project, 'watched.txt'), 'Nothing happens here.\n')
    writeFileSync(join(this.#project, NOTEBOOK), '{"cells": [], "metadata": {}, "nbformat": 4, "nbformat_minor": 5}')
    this.#repository = createRepository(join(computer.folder, 'repository')).folder
    server.play(scriptsIn(this.#project))
    const hooks = join(computer.folder, '.tarvo', 'hooks')
    mkdirSync(hooks, { recursive: true })
    writeFileSync(
      join(hooks, 'tool_call.sh'),
      `grep -q hooked && tail -f ${join(this.#project, 'watched.txt')}\nexit 0`,
    )
  }

  /** Starts the application and goes on with everything. Answers what is wrong. */
  async start(): Promise<string[]> {
    const faults = await this.#startAndCheck()
    for (const fault of faults) this.#tell(`Fault: ${fault}`)
    return faults
  }

  async #startAndCheck(): Promise<string[]> {
    this.#tell('start')
    this.#application = await this.#computer.start()
    this.#hasEnded = false
    if (this.#sessions.size === 0) await this.#prepare()
    const faults = [...(await this.#checkProjects()), ...(await this.#checkSessions())]
    if (this.#disk) {
      this.#disk.free()
      await this.#deleteAgain()
    }
    return [
      ...faults,
      ...(await this.#checkCutTurn()),
      ...(await this.#finishUndertakings()),
      ...(await this.#checkMessages()),
      ...(await this.#checkThings()),
      ...(await this.#checkCopies()),
      ...(await Promise.all(this.#openSessions().map((sessionId) => this.#goOn(sessionId)))).flat(),
      ...(await this.#checkMessages()),
      ...(await this.#checkProcesses()),
    ]
  }

  /** Begins one thing after another, without waiting for any, and ends the application in the middle of it. */
  async continueUntilEnded(): Promise<void> {
    await answerApprovals(this.#application)
    if (this.#listFreeSessions().length === 0) await Promise.all([this.#create(), this.#create(true)])
    const begun: Promise<unknown>[] = []
    for (let timeLeft = this.#random() * 2_000; timeLeft > 0;) {
      begun.push(this.#doSomething().catch((error: unknown) => this.#expectEnded(error)))
      const pause = Math.min(this.#random() * 80, timeLeft)
      await sleep(pause)
      timeLeft -= pause
    }
    // The worst moment of all: the person has just been told that the message is in good hands.
    const lastSession = !this.#disk && this.#random() < 0.6 ? await this.#create() : undefined
    const lastScript = this.#pick(['talk', 'hang', 'hang'])
    if (lastSession) await this.#send(lastSession, lastScript)
    this.#hasSpoken = lastSession !== undefined && lastScript === 'hang' && this.#random() < 0.4
    if (this.#hasSpoken) await this.#waitUntilStored(lastSession!, HALF_AN_ANSWER)
    this.#leftProcesses = this.#computer.listProcesses()
    this.#hasEnded = true
    const ending = this.#pick(['killed', 'killed', 'killed', 'window closed', 'SIGTERM', 'SIGINT'] as const)
    this.#cutSession = lastScript === 'hang' ? lastSession : undefined
    this.#tell(ending)
    this.#hasQuit = ending !== 'killed'
    if (ending !== 'killed') await this.#quit(ending)
    await this.#application.kill()
    await Promise.all(begun)
    this.#undertakings.goOnWhileClosed()
  }

  /** Starts the application and ends it again, while it takes up what has been cut. */
  async interruptStart(): Promise<void> {
    this.#tell('start that is interrupted')
    const application = this.#computer.launch()
    const hasOpened = () => application.output.includes('LoomDesk is open') || application.process.exitCode !== null
    if (this.#random() < 0.8) await comesTrue(hasOpened)
    await sleep(this.#random() * 1_500)
    this.#leftProcesses.push(...this.#computer.listProcesses())
    if (this.#random() < 0.3) {
      application.process.kill('SIGTERM')
      await withTimeout(application.ended(), PATIENCE_MS, 'It does not quit while it starts.')
    }
    await application.kill()
  }

  async end(): Promise<void> {
    await this.#undertakings.dispose()
    await this.#server.close()
  }

  /** Ends the application as people do. */
  async #quit(way: 'window closed' | 'SIGTERM' | 'SIGINT'): Promise<void> {
    const { page, process } = this.#application
    if (way === 'window closed') await page!.close()
    else process.kill(way)
    const exitCode = await withTimeout(this.#application.ended(), PATIENCE_MS, `It does not quit (${way}).`)
    if (exitCode !== 0) throw new Error(`It ended with the code ${exitCode} (${way}).`)
  }

  async #prepare(): Promise<void> {
    const fields = {
      type: 'openai-compatible',
      name: 'Pretend',
      baseUrl: this.#server.url,
      apiKey: 'sk-pretend',
    } as const
    const { id } = await this.#ask('provider:upsert', fields)
    // On a busy machine, the application may have given up the first time.
    const hasModels = () => this.#ask('provider:refreshModels', { id }).then(({ models }) => models.length > 0)
    await vi.waitUntil(() => hasModels().catch(() => false), PATIENCE_MS)
    await this.#ask('vault:create', { password: VAULT_PASSWORD })
    const [folder, inFolder] = [this.#project, { environmentId: 'local', projectPath: this.#project }]
    const idea = { organizationId: 'local', title: 'Shared', idea: 'To be there.', repoPath: folder }
    const { id: projectId } = requireSuccess(await this.#ask('project:create', idea)).project
    const { checklist } = requireSuccess(await this.#ask('checklist:create', { projectId, title: 'Shared' }))
    const board = { projectId, environmentId: 'local', title: 'Shared', request: 'Draw' }
    const { flowboard } = requireSuccess(await this.#ask('project:flowboardCreate', board))
    const { id: toolUserId } = await this.#ask('session:create', { ...inFolder, projectId, mode: 'yolo' })
    this.#sessions.set(toolUserId, 'there')
    const { dataDir, folder: home } = this.#computer
    this.#common = {
      home,
      dataDir,
      folder,
      projectId,
      checklistId: checklist.id,
      flowboardId: flowboard.id,
      toolUserId,
    }
  }

  async #doSomething(): Promise<unknown> {
    const sessions = this.#listFreeSessions()
    const chance = this.#random()
    const sessionId = sessions[Math.floor(this.#random() * sessions.length)]
    const script = this.#pick([
      'talk',
      'run',
      'run',
      'edit',
      'plan',
      'watch',
      'hook',
      'delegate',
      'hang',
      'cut',
      'refuse',
    ])
    const delivery = this.#pick([undefined, 'queue', 'steer'] as const)
    const canCreate = sessions.length + this.#creations < 3
    // On a full disk, agents say in their plans why they cannot go on, and wait for the person.
    if (this.#random() < 0.2 && !this.#disk)
      return this.#undertakings.beginOrDisturb(this.#commonPlace, !this.#computer.browser)
    if (canCreate && chance < 0.05) return this.#createInProject()
    if (canCreate && (!sessionId || chance < 0.2)) return this.#create(chance < 0.1)
    if (!sessionId) return undefined
    if (this.#disk && chance < 0.3) {
      this.#tell(chance < 0.25 ? 'the disk is full' : 'the disk has room')
      return chance < 0.25 ? this.#disk.fill() : this.#disk.free()
    }
    if (chance < 0.45 && this.#copies.has(sessionId)) return this.#undo(sessionId)
    if (chance < 0.45) return this.#makeThings(sessionId)
    if (chance < 0.7) return this.#send(sessionId, this.#copies.has(sessionId) ? 'write' : script, delivery)
    if (chance < 0.82) return this.#stop(sessionId)
    if (chance < 0.86) return this.#delete(sessionId)
    if (chance < 0.94) return this.#ask('session:archive', { sessionId, archived: chance < 0.9 })
    return this.#ask('session:snapshot', { sessionId })
  }

  async #makeThings(sessionId: string): Promise<void> {
    const place = this.#placeOf(sessionId)
    await Promise.all([this.#things.makeOrRemove(place), this.#things.makeOrRemove(place)])
  }

  async #create(inCopy = false): Promise<string> {
    this.#creations += 1
    try {
      return await this.#createSession(inCopy)
    } finally {
      this.#creations -= 1
    }
  }

  async #createSession(inCopy: boolean): Promise<string> {
    const copy = { createWorktree: true, worktreeBranch: `copy-${this.#random()}`, mode: 'yolo' } as const
    const { id, workspaceRoot } = await this.#ask('session:create', {
      environmentId: 'local',
      projectPath: inCopy ? this.#repository : this.#project,
      ...(inCopy && copy),
    })
    if (inCopy) {
      writeFileSync(join(workspaceRoot, OWN_FILE), 'The work of a person.\n')
      this.#copies.set(id, workspaceRoot)
    }
    this.#sessions.set(id, 'there')
    return id
  }

  async #createInProject(): Promise<void> {
    const idea = { organizationId: 'local', title: 'Short-lived', idea: '', repoPath: this.#project }
    const { project } = requireSuccess(await this.#ask('project:create', idea))
    const place = { environmentId: 'local', projectPath: this.#project, projectId: project.id }
    const { id } = await this.#ask('session:create', place)
    this.#projects.set(id, { projectId: project.id, isDeleted: false })
    this.#sessions.set(id, 'there')
  }

  /** Takes back some of the last messages, with what the agent has written since then. */
  async #undo(sessionId: string): Promise<void> {
    const checkpoint = this.#pick(await this.#ask('checkpoint:list', { sessionId }))
    if (!checkpoint) return
    for (const message of this.#messages) if (message.sessionId === sessionId) message.mayBeUndone = true
    await this.#ask('rewind:apply', { sessionId, checkpointRunCount: checkpoint.runCount })
  }

  async #delete(sessionId: string): Promise<void> {
    this.#sessions.set(sessionId, 'being deleted')
    // Its agent is stopped first.
    this.#expectDropped(sessionId)
    const project = this.#projects.get(sessionId)
    if (project) {
      project.isUnwanted = true
      requireSuccess(await this.#ask('project:delete', { projectId: project.projectId }))
      project.isDeleted = true
    } else {
      await this.#ask('session:delete', { sessionId })
    }
    this.#sessions.set(sessionId, 'deleted')
  }

  /** On a full disk, the deletion of a project could not go on by itself, and nobody can work there before it has. */
  async #deleteAgain(): Promise<void> {
    for (const [sessionId, { projectId, isUnwanted }] of this.#projects) {
      if (!isUnwanted || this.#sessions.get(sessionId) !== 'there') continue
      requireSuccess(await this.#ask('project:delete', { projectId }))
      this.#sessions.set(sessionId, 'deleted')
    }
  }

  async #stop(sessionId: string): Promise<void> {
    this.#expectDropped(sessionId)
    await this.#ask('session:stop', { sessionId })
  }

  #expectDropped(sessionId: string): void {
    for (const message of this.#messages) if (message.sessionId === sessionId) message.mayBeDropped = true
  }

  async #send(sessionId: string, script: string, delivery?: 'queue' | 'steer'): Promise<void> {
    const message: SentMessage = { sessionId, name: `Message ${this.#messages.length + 1}.`, script }
    this.#messages.push(message)
    try {
      await this.#deliver(message, delivery)
    } catch (error) {
      this.#expectEndedOr(/stopped|deletion|Unknown session|ENOSPC|disk/, error)
      if (!this.#hasEnded) message.outcome = 'refused'
    }
  }

  async #deliver(message: SentMessage, delivery?: 'queue' | 'steer'): Promise<void> {
    const { sessionId, name, script } = message
    await this.#ask('session:send', { sessionId, text: `${name}\n${script}`, clientMessageId: name, delivery })
    message.outcome = 'accepted'
  }

  /** A deletion that was cut goes on by itself, and takes the session with it. */
  async #checkProjects(): Promise<string[]> {
    if (this.#disk) return []
    const folder = join(this.#computer.dataDir, 'flowboard-project-locks')
    const hasEnded = () => !existsSync(folder) || !readdirSync(folder).some((name) => name.endsWith('.deletion.json'))
    if (!(await comesTrue(hasEnded))) return ['The deletion of a project does not end.']
    const listed = new Set((await this.#ask('session:list', { includeArchived: true })).map(({ id }) => id))
    const faults: string[] = []
    for (const [sessionId, { projectId, isDeleted }] of this.#projects) {
      const isThere = (await this.#ask('project:get', { projectId })).ok
      if (isThere === listed.has(sessionId) && !(isThere && isDeleted)) continue
      faults.push(`Project ${projectId} is ${isThere ? 'there' : 'gone'}, unlike its session ${sessionId}.`)
    }
    return faults
  }

  async #checkSessions(): Promise<string[]> {
    const all = await this.#ask('session:list', { includeArchived: true })
    const sessions = all.filter(({ role, origin }) => role !== 'flowboard' && origin !== 'automation')
    const listed = new Set(sessions.map(({ id }) => id))
    const faults = [...this.#sessions]
      .filter(([id, state]) => state !== 'being deleted' && listed.has(id) !== (state === 'there'))
      .map(([id, state]) => `Session ${id} should be ${state}.`)
    // What was asked for last may or may not have been done.
    for (const id of this.#sessions.keys()) this.#sessions.set(id, 'deleted')
    for (const id of listed) this.#sessions.set(id, 'there')
    const undertaken = this.#undertakings.listSessions()
    // On a full disk, the state of a turn that was killed cannot be changed yet.
    const running = this.#disk?.isFull
      ? []
      : sessions.filter(({ id, state }) => isAtWork(state) && !undertaken.includes(id))
    return [...faults, ...running.map(({ id, state }) => `Session ${id} is shown as ${state}.`)]
  }

  /** The list and the conversation both have to say that the agent did not finish. */
  async #checkCutTurn(): Promise<string[]> {
    if (!this.#cutSession) return []
    const { session, turns, messages } = await this.#ask('session:snapshot', { sessionId: this.#cutSession })
    const [state, end] = [session.state, turns.at(-1)?.end]
    const isShown = state === 'interrupted' && end === 'closed'
    const isLost = this.#hasSpoken && textOf(messages.at(-1)!).trim() !== HALF_AN_ANSWER
    return [
      ...(isShown ? [] : [`A cut turn is shown as ${state}, and as ${end}.`]),
      ...(isLost ? [`The half answer in session ${session.id} is lost.`] : []),
    ]
  }

  async #finishUndertakings(): Promise<string[]> {
    const sessionIds = this.#undertakings.listSessions()
    const faults = await this.#undertakings.finish(this.#commonPlace, this.#hasQuit)
    for (const sessionId of sessionIds) await this.#delete(sessionId)
    return faults
  }

  async #waitUntilStored(sessionId: string, text: string): Promise<void> {
    const transcript = join(this.#computer.dataDir, 'sessions', sessionId, `${sessionId}.messages.json`)
    const isStored = () => existsSync(transcript) && readFileSync(transcript, 'utf8').includes(text)
    await vi.waitUntil(isStored, PATIENCE_MS)
  }

  async #checkMessages(): Promise<string[]> {
    // Requests without tools are for titles.
    const requests = this.#server.requests.filter(({ body }) => body.tools)
    const seenByModel = JSON.stringify(requests.map(({ turns }) => turns.map(({ text }) => text)))
    const faults: string[] = []
    for (const sessionId of this.#openSessions()) {
      const { messages, active } = await this.#ask('session:snapshot', { sessionId })
      const texts = [...messages.filter(isFromPerson).map(textOf), ...active.queue.map(({ prompt }) => prompt)]
      const answers = messages.map((message) => (message.role === 'assistant' ? textOf(message) : '\0'))
      const doubled = answers.find((text, index) => text.length > 1 && answers[index + 1]?.startsWith(text))
      if (doubled) faults.push(`Session ${sessionId} holds an answer and the beginning of it: ${doubled}`)
      const sent = this.#messages.filter((message) => message.sessionId === sessionId)
      for (const [index, { name, script, outcome, mayBeDropped, mayBeUndone }] of sent.entries()) {
        const times = texts.filter((text) => text.startsWith(name)).length
        const isKept =
          !mayBeUndone && (seenByModel.includes(name) || (outcome === 'accepted' && (index === 0 || !mayBeDropped)))
        // A full disk has no room for some.
        const expected = isKept && !this.#disk ? [1] : outcome === 'refused' ? [0] : [0, 1]
        if (expected.includes(times)) continue
        faults.push(`${name} (${script}, ${outcome}) stands ${times} times in session ${sessionId}.`)
      }
    }
    return faults
  }

  async #checkThings(): Promise<string[]> {
    const faults = this.#openSessions().map((sessionId) => this.#things.check(this.#placeOf(sessionId)))
    return (await Promise.all(faults)).flat()
  }

  /** Whatever has become of their sessions, copies keep what nobody has committed. */
  async #checkCopies(): Promise<string[]> {
    const faults: string[] = []
    for (const [sessionId, folder] of this.#copies) {
      if (!existsSync(join(folder, OWN_FILE))) faults.push(`The copy of session ${sessionId} has lost a file.`)
      if (this.#sessions.get(sessionId) === 'there') faults.push(...(await this.#checkUndone(sessionId, folder)))
    }
    // On a full disk, some could neither be finished nor taken away.
    if (this.#disk) return faults
    const sessions = await this.#ask('session:list', { includeArchived: true })
    const used = new Set(sessions.map(({ worktreePath }) => worktreePath))
    let left: string[] = []
    const isClear = async () => {
      const copies = await this.#ask('worktree:list', { projectPath: this.#repository })
      left = copies.flatMap(({ path, isCurrent }) => (isCurrent || used.has(path) || holdsWork(path) ? [] : [path]))
      return left.length === 0
    }
    return (await comesTrue(isClear)) ? faults : [...faults, `Nobody uses the copies ${left.join(', ')}.`]
  }

  /** A file that an agent has written is there exactly as long as the message that asked for it. */
  async #checkUndone(sessionId: string, folder: string): Promise<string[]> {
    await this.#ask('session:archive', { sessionId, archived: false })
    const { pending } = await this.#ask('rewind:pendingCheck', { sessionId })
    if (pending) await this.#ask('rewind:resolvePending', { sessionId, action: 'resume' })
    const texts = (await this.#ask('session:readMessages', { sessionId })).map(textOf)
    return this.#messages.flatMap(({ name, ...message }) => {
      if (message.sessionId !== sessionId || message.script !== 'write') return []
      const isThere = existsSync(join(folder, `${name}md`))
      if (isThere && !texts.some((text) => text.startsWith(name))) return [`What “${name}” has written is still there.`]
      return !isThere && texts.includes(`I wrote ${name}md`) ? [`What “${name}” has written is gone.`] : []
    })
  }

  async #goOn(sessionId: string): Promise<string[]> {
    await this.#ask('session:archive', { sessionId, archived: false })
    const { active } = await this.#ask('session:snapshot', { sessionId })
    // They would go first, and some never end.
    for (const { id: promptId, prompt } of active.queue) {
      await this.#ask('session:queueDelete', { sessionId, promptId })
      for (const message of this.#messages) if (prompt.startsWith(message.name)) message.mayBeUndone = true
    }
    this.#expectDropped(sessionId)
    for (const message of this.#messages) {
      if (message.sessionId !== sessionId || message.outcome) continue
      // An interface that got no answer sends the message again.
      await this.#deliver(message)
      await this.#stop(sessionId)
    }
    await this.#send(sessionId, 'still there?')
    const { name } = this.#messages.findLast((message) => message.sessionId === sessionId)!
    const isAnswered = async () => {
      const texts = (await this.#ask('session:readMessages', { sessionId })).map(textOf)
      // What has ended in the background may come behind it.
      return texts.slice(texts.findLastIndex((text) => text.startsWith(name))).includes('I am still here.')
    }
    if (!(await comesTrue(isAnswered))) return [`Session ${sessionId} does not answer the next message.`]
    return this.#copies.has(sessionId) ? [] : this.#checkJobs(sessionId)
  }

  /** The agent has to hear of the end of each job, and only once. */
  async #checkJobs(sessionId: string): Promise<string[]> {
    const jobs = await this.#ask('backgroundJob:list', { sessionId })
    let counts: [string, number][] = []
    const areHeard = async () => {
      await this.#send(sessionId, 'still there?')
      const { name } = this.#messages.at(-1)!
      const findRequest = () =>
        this.#server.requests.findLast(({ turns }) => turns.some(({ text }) => text.includes(name)))
      await vi.waitUntil(findRequest, PATIENCE_MS)
      const lines = findRequest()!.turns.flatMap(({ text }) => text.split('\n'))
      counts = jobs.map((job) => [job.name, lines.filter((line) => line.includes(job.jobId)).length])
      return counts.every(([, count]) => count > 0)
    }
    if (jobs.length > 0) await comesTrue(areHeard)
    return counts.flatMap(([name, count]) =>
      count === 1 ? [] : [`The agent has heard ${count} times of the end of ${name}.`],
    )
  }

  async #checkProcesses(): Promise<string[]> {
    const findLeft = () => {
      const running = new Set(this.#computer.listProcesses())
      return this.#leftProcesses.filter((pid) => running.has(pid))
    }
    return (await comesTrue(() => findLeft().length === 0)) ? [] : [`Processes ${findLeft().join(', ')} still run.`]
  }

  async #ask<C extends ChannelName>(channel: C, ...input: ChannelArguments<C>): Promise<ChannelAnswer<C>> {
    const request = `${channel} ${JSON.stringify(input[0] ?? '')}`
    this.#tell(request)
    try {
      const asking = ask(this.#application, channel, ...input)
      const answer = await withTimeout(asking, PATIENCE_MS, `${channel} does not answer.`)
      this.#tell(`${request} → ${JSON.stringify(answer)?.slice(0, 5_000)}`)
      return answer
    } catch (error) {
      this.#tell(`${request} → ${String(error)}`)
      throw error
    }
  }

  #tell(event: string): void {
    this.#computer.story.push(`${new Date().toISOString()} ${event}`)
  }

  /** For what belongs to no session that one could disturb. */
  get #commonPlace(): Place {
    return this.#placeOf(this.#common.toolUserId)
  }

  #placeOf(sessionId: string): Place {
    return { ...this.#common, sessionId, ask: (channel, ...input) => this.#ask(channel, ...input) }
  }

  #openSessions(): string[] {
    return [...this.#sessions].filter(([, state]) => state === 'there').map(([id]) => id)
  }

  /** Those that one can treat as one likes. */
  #listFreeSessions(): string[] {
    const others = [...this.#undertakings.listSessions(), this.#common.toolUserId]
    return this.#openSessions().filter((id) => !others.includes(id))
  }

  #pick<T>(choices: readonly T[]): T {
    return choices[Math.floor(this.#random() * choices.length)]!
  }

  #expectEnded(error: unknown): void {
    this.#expectEndedOr(
      /deletion|Unknown session|ENOSPC|disk|no longer active|archived|denied|stopped|working|workspace_dirty|Refused/,
      error,
    )
  }

  /** What two things done at once may say to each other is no fault either. */
  #expectEndedOr(allowed: RegExp, error: unknown): void {
    // Of a full disk, each program tells in its own words.
    if (!this.#hasEnded && !this.#disk && !allowed.test(String(error))) throw error
  }
}

/** Also what a job of a session has written whose creation nobody has heard of. */
function holdsWork(copy: string): boolean {
  try {
    return gitIn(copy, 'status', '--porcelain') !== ''
  } catch {
    // It is just being removed.
    return false
  }
}

function isAtWork(state: string): boolean {
  return state === 'running' || state === 'waiting_approval'
}

function comesTrue(condition: () => boolean | undefined | Promise<boolean | undefined>): Promise<boolean> {
  // More questions would only keep the application from its work.
  return vi.waitUntil(condition, { timeout: PATIENCE_MS, interval: 200 }).then(
    () => true,
    () => false,
  )
}

/** Chance that a seed repeats. */
function createRandom(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

/** Lets the agents do most of what they ask for, as quickly as a person could. */
async function answerApprovals({ page }: Application): Promise<void> {
  await page!.evaluate(() => {
    const decisions = ['allow', 'allow', 'allow_session', 'deny']
    let count = 0
    window.loomDesk!.onEvent((event) => {
      if (event.kind !== 'approval-requested') return
      const { sessionId, payload } = event
      const answer = { sessionId, approvalId: payload.approvalId, decision: decisions[count++ % decisions.length] }
      setTimeout(() => window.loomDesk!.invoke('approval:resolve', answer).catch(() => {}), 30)
    })
  })
}

function isFromPerson({ role, content }: ProviderMessage): boolean {
  return role === 'user' && (typeof content === 'string' || content.some(({ type }) => type === 'text'))
}
