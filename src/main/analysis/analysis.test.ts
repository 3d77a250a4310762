/*
 * Tests the code analysis from the side of the agents. Most tests open a world with a scripted
 * model: the script edits files or calls the lookup tool, and the test then reads the requests
 * that the model received. One of them replaces the worker with a fake that answers on command,
 * and the last calls the executor of the language service directly, with a different scope for
 * each session.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type PathScope, quickScope } from '@loomdesk/engine-core/access'
import { expect, onTestFinished, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'
import { useFolder } from '../../../test/support/folder.ts'
import type { AnswerPart } from '../../../test/support/modelServer/index.ts'
import type { World } from '../world/index.ts'
import type { AnalysisResponse } from './analysisProtocol.ts'
import { openAnalysis } from './index.ts'
import { LanguageService } from './languageService.ts'

/**
 * Leaves old_text out altogether when no old text is given, as for a file that does not exist yet.
 */
const edit = (path: string, text: string, old?: string): AnswerPart => ({
  call: 'editor',
  input: { path, new_text: text, ...(old !== undefined && { old_text: old }) },
})

const look = (input: object): AnswerPart => ({ call: 'workspace_lsp', input })

/**
 * The options are spread after the world, so a test can replace anything that the analysis takes
 * from it, such as the language service or the longest wait.
 */
async function openProject(options: Partial<Parameters<typeof openAnalysis>[0]> = {}) {
  const openMore = (world: World) => ({ analysis: openAnalysis({ ...world, ...options }) })
  const world = await openAgentWorld({}, { openMore })
  writeFileSync(join(world.project, 'tsconfig.json'), '{ "compilerOptions": { "strict": true } }')
  const sessionId = await world.create()
  return {
    ...world,
    sessionId,
    // Binds the session, so that tests pass only the text. That text also picks the script to
    // play, such as "work" or "next".
    ask: (text: string) => world.ask(sessionId, text),
    /** How often each request of the last turn names the error. */
    countErrors: () =>
      world.asked().map(
        ({ turns }) =>
          turns
            .map(({ text }) => text)
            .join('\n')
            .split('TS2322').length - 1,
      ),
  }
}

// The long wait makes sure that the analysis is finished before the next request goes out, so the
// counts do not depend on the speed of the machine.
test('an agent hears of a type error with its next request, once', async () => {
  const { server, asked, sessionId, invoke, ask, countErrors } = await openProject({ maxWaitMs: 60_000 })
  expect(await invoke('lsp:status', { sessionId })).toMatchObject({
    state: 'off',
    providers: [{ id: 'typescript' }, {}],
  })
  server.play({
    work: [
      edit('a.ts', 'export const count: number = "one"\n'),
      edit('a.ts', '\n\nexport const count', 'export const count'),
      edit('b.ts', 'export {}'),
      'Done.',
    ],
    next: ['Fine.'],
  })
  await ask('work')
  await ask('next')
  // Each request repeats the conversation so far, so a count that stays at 1 means the error was
  // told once. The first request precedes the edit; the second edit only moves the error two lines
  // down, which is no news.
  expect(countErrors()).toEqual([0, 1, 1, 1, 1])
  // The position is written from 1: "count" starts at character 13 when counted from 0.
  expect(asked()[1]?.turns.at(-1)?.text).toContain(
    "a.ts:1:14 - error TS2322: Type 'string' is not assignable to type 'number'.",
  )
  expect(await invoke('lsp:status', { sessionId })).toMatchObject({ state: 'ready' })
})

test('a stuck analysis holds up no turn, and what it finds at last comes with the next message', async () => {
  // Holds back each answer of the fake worker until the test resolves it.
  const released = Promise.withResolvers<void>()
  let answer: ((response: AnalysisResponse) => void) | undefined
  const language = new LanguageService({
    createWorker: () => ({
      async send({ id }) {
        await released.promise
        answer?.({ id, ok: true, result: [{ severity: 'error', code: 2322, message: 'Wrong.' }] })
      },
      onAnswer: (listener) => (answer = listener),
      onEnd: () => {},
      keepAlive: () => {},
      terminate: () => {},
    }),
  })
  // With 1 ms to wait, the turn goes on long before the worker answers.
  const { server, sessionId, invoke, ask, countErrors } = await openProject({ language, maxWaitMs: 1 })
  server.play({ work: [edit('a.ts', 'x'), 'Done.'], next: ['Fine.'] })
  await ask('work')
  expect(countErrors()).toEqual([0, 0])
  released.resolve()
  // The next message may only be sent once the late result has arrived, or it could again go out
  // without the error.
  await expect.poll(async () => (await invoke('lsp:status', { sessionId })).state).toBe('ready')
  await ask('next')
  expect(countErrors()).toEqual([0, 0, 1])
})

test('an agent looks up declarations and usages', async () => {
  const { server, asked, project, ask } = await openProject()
  mkdirSync(join(project, 'deep'))
  writeFileSync(join(project, 'deep/a.py'), 'class Cat:\n  def purr(self):')
  writeFileSync(join(project, 'b.ts'), 'export class Cat {}\nnew Cat()')
  server.play({
    work: [
      { call: 'tool_search', input: { name: 'workspace_lsp', load: true } },
      look({ operation: 'symbols', path: '.', query: 'cat' }),
      look({ operation: 'references', path: 'b.ts', line: 0, character: 14 }),
      look({ operation: 'diagnostics', path: 'deep/a.py' }),
      'Done.',
    ],
  })
  await ask('work')
  // The first request has no result yet, and the second carries that of tool_search, which the
  // empty place skips. Each later request ends with the result of one lookup.
  const [, symbols, references, diagnostics] = asked()
    .slice(1)
    .map(({ turns }) => turns.at(-1)?.results[0]?.text)
  // The query ignores case and reaches into subfolders and Python files; "purr" does not match and
  // is missing.
  expect(JSON.parse(symbols ?? '')).toEqual([
    { name: 'Cat', kind: 'class', exported: true, file: join(project, 'b.ts'), line: 0 },
    { name: 'Cat', kind: 'class', exported: false, file: join(project, 'deep/a.py'), line: 0 },
  ])
  expect(JSON.parse(references ?? '')).toMatchObject([{ line: 0 }, { line: 1, character: 4, text: 'new Cat()' }])
  expect(diagnostics).toContain('Only TypeScript and JavaScript files have diagnostics')
})

test('what an agent may not read, it finds no other way, also where its chat may read it', async () => {
  const project = useFolder()
  mkdirSync(join(project, 'secret'))
  writeFileSync(join(project, 'a.ts'), 'export const key = 1')
  writeFileSync(join(project, 'secret/b.ts'), "import { key } from '../a.ts'\nexport class Secret {}\nkey")
  const language = new LanguageService()
  // The test has created this service itself, so it also ends it, even when an expectation fails.
  onTestFinished(() => language.dispose())
  const ofChat = quickScope('normal', project)
  const pattern = join(project, 'secret/**')
  // The same scope as that of the chat, with one more rule that denies reading below "secret".
  const ofAgent: PathScope = { ...ofChat, rules: [{ kind: 'read', pattern, action: 'deny', origin: 'profile' }] }
  const execute = language.createExecutor((sessionId) => (sessionId === 'chat' ? ofChat : ofAgent))
  const ask = (operation: 'references' | 'symbols', path: string, sessionId = 'agent') =>
    execute({ operation, path, line: 0, character: 13 }, project, { agentId: 'a', sessionId, iteration: 1 })
  expect(await ask('symbols', 'secret/b.ts', 'chat')).toMatchObject([{ name: 'Secret' }])
  await expect(ask('symbols', 'secret/b.ts')).rejects.toThrow('secret')
  // A search of the whole folder leaves out the denied file without failing, whereas naming that
  // file is refused.
  expect(await ask('symbols', '.')).toMatchObject([{ name: 'key' }])
  // secret/b.ts uses "key" twice, but neither place is reported.
  expect(await ask('references', 'a.ts')).toMatchObject([{ file: join(project, 'a.ts') }])
})
