/*
 * Measures what code analysis costs an agent and what it gains. One comparison runs two whole
 * applications, with and without the analysis, and times the first answer in a new session of
 * each. The other asks a LanguageService for the errors of one file in a generated project of
 * 1,000 modules and sets that against a full run of tsc.
 */
import { execFile } from 'node:child_process'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { LanguageService } from '../src/main/analysis/languageService.ts'
import { openBase } from '../src/main/service/index.ts'
import type { Service } from '../src/main/world/index.ts'
import { startModelServer } from '../test/support/modelServer/index.ts'
import { OFFLINE } from '../test/support/offline.ts'
import { openApplication } from '../test/support/openApplication.ts'
import { describeProvider, MODEL } from '../test/support/sessionServices.ts'
import { projectRoot } from '../tools/process.ts'
import { makeFolderOnDisk, type Measurement, time, timeByTurns } from './measure.ts'
import { silentLog } from './silentLog.ts'

const SESSIONS = 30
const EDITS = 10
const MODULES = 1000
const CHECKED = { strict: true, noEmit: true, module: 'nodenext', allowImportingTsExtensions: true }

export const title = 'The analysis of code that agents change'

export async function bench(): Promise<Measurement[]> {
  return [await compareFirstAnswers(), ...(await measureErrors())]
}

/** What a new agent's first answer costs where the analysis stands ready, against the same without it. */
async function compareFirstAnswers(): Promise<Measurement> {
  const folder = makeFolderOnDisk()
  const server = await startModelServer()
  server.play(['Hello.'])
  // Both applications stay open together, in subfolders named 'true' and 'false', and share one
  // model server, so that their turns can alternate.
  const [withAnalysis, without] = await Promise.all(
    [true, false].map((hasAnalysis) => openAgents(join(folder, String(hasAnalysis)), server.url, hasAnalysis)),
  )
  try {
    // One turn of each goes untimed, so that what only the first session of an application costs
    // stays out of the comparison.
    await withAnalysis!.ask()
    await without!.ask()
    const times = await timeByTurns(SESSIONS, { without: () => without!.ask(), value: () => withAnalysis!.ask() })
    const baseline = { name: 'without the analysis', value: times.without }
    return {
      name: 'the first answer of an agent',
      value: times.value,
      unit: 'ms',
      baseline,
      goal: { underTimes: 1.05 },
    }
  } finally {
    await Promise.all([withAnalysis!.close(), without!.close(), server.close()])
    rmSync(folder, { recursive: true })
  }
}

async function openAgents(root: string, modelServer: string, hasAnalysis: boolean) {
  const [dataDir, homeDir, projectPath] = [join(root, 'data'), join(root, 'home', '.tarvo'), join(root, 'project')]
  for (const path of [dataDir, homeDir, projectPath]) mkdirSync(path, { recursive: true })
  writeFileSync(join(dataDir, 'config.json'), JSON.stringify({ ...OFFLINE, ...describeProvider(modelServer) }))
  const base = openBase({ dataDir, homeDir, host: 'desktop', log: silentLog })
  // Without the analysis an empty object is handed over as the service of that name. With it
  // nothing is handed over.
  const openMore = (): Record<string, Service> => (hasAnalysis ? {} : { analysis: {} })
  const { invoke, close } = await openApplication(base, { openMore })
  return {
    async ask(): Promise<void> {
      // The listener stands before the message is sent, so a quick answer cannot slip past it. It
      // takes the end of any session's turn for its own, so two calls on one application must not
      // overlap.
      const ended = Promise.withResolvers<void>()
      const leave = base.onEvent(({ kind }) => kind === 'session-turn' && ended.resolve())
      // A new session each time makes every timed answer a first one. Creating the session is part
      // of the time.
      const { id } = await invoke('session:create', { projectPath, environmentId: 'local', ...MODEL })
      await invoke('session:send', { sessionId: id, text: 'Hello' })
      await ended.promise
      leave()
    },
    close,
  }
}

/** How soon an agent can hear of the errors in a file that it has changed, against a compiler run over the project. */
async function measureErrors(): Promise<Measurement[]> {
  const root = makeFolderOnDisk()
  const language = new LanguageService()
  const write = (module: number, value: number) => {
    // Each module imports the one before it, and module 0 imports itself, as Math.max(0, -1) is 0.
    // The last module therefore depends on all the others through a chain of 999 imports.
    const lines = [`import { value as other } from './module${Math.max(0, module - 1)}.ts'`]
    for (let line = 0; line < 100; line++) lines.push(`export const value${line} = { other, line: ${line} }`)
    // Only this number differs between two writes of a module. The declared type stays the same,
    // so the project remains free of errors.
    writeFileSync(join(root, `module${module}.ts`), [...lines, `export const value: number = ${value}`].join('\n'))
  }
  try {
    writeFileSync(join(root, 'tsconfig.json'), JSON.stringify({ compilerOptions: CHECKED }))
    for (let module = 0; module < MODULES; module++) write(module, module)
    const file = join(root, `module${MODULES - 1}.ts`)
    const compiler = join(projectRoot, 'node_modules', '.bin', 'tsc')
    // Timed once, because only the first call meets a service that knows nothing of the project
    // yet.
    const first = await time(() => language.findErrors(root, file))
    const { next, alone } = await timeByTurns(EDITS, {
      // The round becomes the exported value, so the text of the file changes before the errors
      // are asked for. Writing the file is part of the time.
      next: (round) => {
        write(MODULES - 1, round)
        return language.findErrors(root, file)
      },
      // execFile rejects when tsc ends with an error code, so a type error in the generated
      // modules would end the benchmark.
      alone: () => promisify(execFile)(compiler, ['-p', root]),
    })
    const baseline = { name: 'the compiler over all', value: alone }
    return [
      { name: 'the errors of the first file that an agent changes', value: first, unit: 'ms', baseline },
      { name: 'those after each further change', value: next, unit: 'ms', baseline, goal: { underTimes: 0.5 } },
    ]
  } finally {
    // The service lets go of the project before its folder disappears.
    language.dispose()
    rmSync(root, { recursive: true })
  }
}
