/*
 * These tests drive the application from outside: they put files into a project and a home folder,
 * send messages over the channels, and look at what the model was asked. Most go through
 * openWorld, whose ask() sends one message, waits for its turn and returns the request as JSON
 * text. Links are made by hand, because write() makes only plain files. What people see is checked
 * apart from what the model gets, through the listings and the session's texts.
 */
import { mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { globalInstructions } from '@loomdesk/ipc/areas/instructions'
import { language, safeMode } from '@loomdesk/ipc/areas/system'
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'

/** A session in a project that holds these files. Paths that begin with "~/" lie in the person's home. */
async function openWorld(files: Record<string, string>) {
  const world = await openAgentWorld()
  const { root, project, server, invoke, create, asked } = world
  const write = (changed: Record<string, string>) => {
    for (const [name, text] of Object.entries(changed)) {
      const path = name.startsWith('~/') ? join(root, 'home', name.slice(2)) : join(project, name)
      mkdirSync(dirname(path), { recursive: true })
      writeFileSync(path, text)
    }
  }
  write(files)
  // Enough plain answers for tests that only send messages. Those that need tool calls play their
  // own answers later.
  server.play(Array(9).fill('Hi.'))
  const sessionId = await create()
  return {
    ...world,
    write,
    sessionId,
    /** Sends a message and answers what the model was asked with it. */
    async ask(text = 'Hello'): Promise<string> {
      const countTurns = async () => (await invoke('session:readTurns', { sessionId })).length
      const before = await countTurns()
      await invoke('session:send', { sessionId, text })
      // The request may be read only once the turn has been counted. Before that, the last one
      // asked could still belong to the previous message.
      await expect.poll(countTurns).toBe(before + 1)
      // As JSON text, a line break in the prompt appears as a backslash and an n, which patterns
      // on the result have to allow for.
      return JSON.stringify(asked().at(-1)?.body)
    },
  }
}

/**
 * Whatever is passed as `more` has to end with a line break, because the closing dashes follow it
 * directly.
 */
const skill = (description: string, text: string, more = '') => `---\ndescription: ${description}\n${more}---\n${text}`

/**
 * Splitting gives one piece more than there are matches: a text with two matches falls into three
 * pieces.
 */
const count = (text: string, part: string) => text.split(part).length - 1

test('rules of the project and of the person count from the first message, each text once', async () => {
  const { config, project, ask } = await openWorld({
    'AGENTS.md': 'Use tabs.',
    '.tarvo/rules/a/b/deep.md': 'Name things well.',
    '.tarvo/rules/AGENTS.md': 'Use tabs.',
    '.tarvo/rules/off.md': '---\nenabled: false\n---\nNever test.',
    '.tarvorules/workflows/deploy.md': 'Deploy it.',
    '.tarvo/rules/divided.md': '---\nNote: use pnpm: always\n---\nNo more.',
    '~/.tarvo/AGENTS.md': 'Answer in verse.',
    '~/Documents/Tarvo/Rules/mine.md': 'No jokes.',
  })
  // With this link "Use tabs." can be reached by three paths, yet it is expected once.
  symlinkSync('AGENTS.md', join(project, 'CLAUDE.md'))
  await config.set(globalInstructions, 'Be brief.')
  const request = await ask()
  const texts = [
    'Use tabs.',
    'Name things well.',
    'Never test.',
    'Deploy it.',
    'Note: use pnpm: always',
    'Answer in verse.',
    'No jokes.',
    'Be brief.',
  ]
  // The two zeros are the rule that is switched off and the workflow, which is a command and no
  // rule. The block in divided.md is not valid front matter, so its line has to survive as text.
  expect(texts.map((text) => count(request, text))).toEqual([1, 1, 0, 0, 1, 1, 1, 1])
  // It says 1/1 because only the setting fills a custom section here. AGENTS.md arrives as a rule,
  // not as the project's own text.
  expect(request).toContain('Custom instructions (1/1)')
  // The instructions have to stand before the part about the environment.
  expect(request.indexOf('Be brief.')).toBeLessThan(request.indexOf('Environment:'))

  await config.set(safeMode, { enabled: true, isolated: ['project'] })
  const isolated = await ask()
  // Isolating the project's component also drops the files in the person's home. Only the setting
  // remains, since it comes from no file.
  expect(texts.filter((text) => isolated.includes(text))).toEqual(['Be brief.'])
})

test('each message has the rules as they stand in the files at that moment', async () => {
  const { project, write, ask } = await openWorld({ 'CLAUDE.md': '@AGENTS.md' })
  // While the file it refers to is missing, the reference itself must not reach the model either.
  expect(await ask()).not.toContain('AGENTS.md')
  // All four texts are nine characters long, so the size never gives a change away. The cache has
  // to notice it by the inode or the times.
  for (const text of ['Use tabs.', 'Use four.', 'Use eight', 'Use none.']) {
    write({ 'AGENTS.md.new': text })
    // Renaming replaces the file in one step, as many editors do when they save.
    renameSync(join(project, 'AGENTS.md.new'), join(project, 'AGENTS.md'))
    expect(await ask()).toContain(text)
  }
  // The open bracket makes the front matter unreadable, so what the file said before stays in
  // force.
  write({ 'AGENTS.md': '---\nname: [\n---\nHalf written' })
  expect(await ask()).toContain('Use none.')
  rmSync(join(project, 'AGENTS.md'))
  // A deleted file is different from a broken one: nothing of it is kept.
  expect(await ask()).not.toContain('Use none.')
})

// The long file has 70,000 characters and is refused alone. The others have 40,000, 60,000 and
// 40,000: "one" and "three" make 100,000 and still fit, while "two" would bring them to 140,000.
test('a cloned project reaches no file outside of it, and no amount of text', async () => {
  const { root, project, sessionId, ask, invoke, write } = await openWorld({
    '~/.ssh/id': 'PRIVATE KEY',
    '~/elsewhere/key.md': 'PRIVATE KEY',
    '.tarvo/rules/long.md': 'long '.repeat(14_000),
    // Each of them would be small enough.
    ...Object.fromEntries(
      ['one', 'three', 'two'].map((name) => [`.tarvo/rules/${name}.md`, `${name} `.repeat(10_000)]),
    ),
  })
  // Three ways out of the project: an absolute link to a file, a relative one, and a link to a
  // whole folder.
  symlinkSync(join(root, 'home/.ssh/id'), join(project, 'AGENTS.md'))
  symlinkSync('../home/.ssh/id', join(project, 'CLAUDE.md'))
  symlinkSync(join(root, 'home'), join(project, '.tarvo/rules/all'))
  // The person's own rule must still count, although it lies in the very home folder that the
  // project may not reach through its link.
  write({ '~/.tarvo/rules/mine.md': 'Use tabs.' })
  const request = await ask()
  expect(request).toContain('Use tabs.')
  expect(request).toContain('one one')
  expect(request).not.toMatch(/PRIVATE KEY|long long|two two/)
  const { rules } = await invoke('instructions:list', { sessionId })
  // A rule that was read goes by its name without the extension. One without content falls back to
  // its file name, hence "one" beside "two.md".
  expect(rules.map(({ name, problem }) => [name, problem?.reason])).toEqual([
    ['long.md', 'large'],
    ['one', undefined],
    ['three', undefined],
    ['two.md', 'together'],
    ['mine', undefined],
    ...['AGENTS.md', 'all', 'CLAUDE.md'].map((name) => [name, 'outside']),
  ])
})

test('a command brings its text and what was typed behind it, and people see what they typed', async () => {
  // The number under dependencies is not a list and must not keep the skill from working. The
  // example lies inside another skill's folder and must not be offered as a skill of its own.
  const { project, sessionId, invoke, ask, readTexts } = await openWorld({
    '.agents/skills/review/SKILL.md': skill('Reads changes', 'Look at @.env and references/a.md.', 'dependencies: 7\n'),
    '.agents/skills/review/examples/greet/SKILL.md': skill('An example', 'Say hello.'),
    '.tarvo/workflows/ship.md': skill('Ships it', 'Run the release.'),
    '.tarvo/skills/off/SKILL.md': skill('Is off', 'Never.', 'disabled: true\n'),
    '.env': 'SECRET=1',
  })
  symlinkSync('../.agents/skills', join(project, '.claude'))
  // No language is set in this test, so the description of the managed skill comes in Spanish.
  const offered = [
    { id: 'off', description: 'Is off', disabled: true },
    { id: 'review', description: 'Reads changes' },
    { id: 'ship', description: 'Ships it' },
    { id: 'verify', description: 'Ejecuta la aplicación y demuestra que un cambio funciona' },
  ]
  expect(await invoke('skill:list', { folder: project })).toEqual(offered)
  // The capital letter is deliberate: a command is found whatever the case in which it was typed.
  const first = await ask('/Review the cart')
  expect(first).toContain('- review: Reads changes')
  // Agents are offered neither the workflow nor the skill that is switched off, though people see
  // both in their list.
  expect(first).toContain('Available skills: review, verify.')
  expect(first).toContain(join(project, '.agents/skills/review'))
  // What was typed behind the command follows the skill's text, after line breaks that JSON has
  // escaped.
  expect(first).toMatch(/references\/a\.md\.(?:\\n)+the cart/)
  // The skill mentions @.env, but a mention in a skill's text must not pull in that file.
  expect(first).not.toContain('SECRET')
  expect(await ask('/ship')).toContain('Run the release.')
  expect(await ask('/off')).not.toContain('Never.')
  // The session keeps what was typed. The expanded text goes to the model alone.
  expect(await readTexts(sessionId)).toEqual(['/Review the cart', 'Hi.', '/ship', 'Hi.', '/off', 'Hi.'])
})

test('an agent at work gets the text of a command, too', async () => {
  const world = await openWorld({ '.tarvo/workflows/ship.md': 'Release it.' })
  const { server, sessionId, project, invoke, asked, readTexts } = world
  // The command loops until a file named "go" exists, which keeps the agent at work for as long as
  // the test needs.
  server.play([{ call: 'run_commands', input: { commands: ['until [ -e go ]; do sleep 0.05; done'] } }, 'Done.'])
  await invoke('session:send', { sessionId, text: 'Hello' })
  // The first request has to be out before the second message is sent, or that message would not
  // meet an agent at work.
  await expect.poll(() => asked().length).toBe(1)
  await invoke('session:send', { sessionId, text: '/ship', delivery: 'steer' })
  // Creating the file ends the loop, so the agent goes on with the message already waiting.
  writeFileSync(join(project, 'go'), '')
  // A single answer stands behind both messages, which shows that the second joined the running
  // turn.
  await expect.poll(() => readTexts(sessionId)).toEqual(['Hello', '/ship', 'Done.'])
  expect(JSON.stringify(asked().at(-1)?.body)).toContain('Release it.')
})

test('an agent takes up a skill of the person and reads the files beside it without asking', async () => {
  // Both the person and the project have a skill named "notes". The results below show that the
  // person's wins.
  const { root, server, create, asked, invoke, readTexts } = await openWorld({
    '~/.claude/skills/notes/SKILL.md': skill('Writes notes', 'Read references/a.md.'),
    '~/.claude/skills/notes/references/a.md': 'Notes are short.',
    '.tarvo/skills/notes/SKILL.md': skill('Of the project', 'Something else.'),
  })
  const file = join(root, 'home/.claude/skills/notes/references/a.md')
  server.play([
    { call: 'skills', input: { skill: 'notes' } },
    { call: 'read_files', input: { files: [{ path: file }] } },
    'Done.',
  ])
  // Nobody answers questions in this test. If reading the file needed permission, "Done." would
  // never come.
  const sessionId = await create('ask')
  await invoke('session:send', { sessionId, text: 'Write notes.' })
  await expect.poll(() => readTexts(sessionId)).toContain('Done.')
  const results = asked()
    .at(-1)
    ?.turns.flatMap((turn) => turn.results.map(({ text }) => text))
  expect(results).toEqual([
    expect.stringContaining('Read references/a.md.'),
    expect.stringContaining('Notes are short.'),
  ])
})

test('a skill is switched off in its file, unless other programs read that as well', async () => {
  const { project, sessionId, invoke } = await openWorld({
    '.tarvo/skills/a/SKILL.md': 'Do it.',
    '.agents/skills/b/SKILL.md': 'Do it.',
    '~/.tarvo/skills/a/SKILL.md': 'Do it my way.',
  })
  const read = async () => (await invoke('instructions:list', { sessionId })).commands
  // The person's "a" comes first and hides the project's "a", which can still be switched. The
  // skill in .agents cannot, because that folder is shared with other programs.
  expect((await read()).map(({ ofProject, hidden, switchable }) => [ofProject, hidden, switchable])).toEqual([
    [false, false, true],
    [true, true, true],
    [true, false, false],
    // It comes with the application.
    [false, false, false],
  ])
  const path = join(project, '.tarvo/skills/a/SKILL.md')
  await invoke('skill:toggle', { sessionId, path, enabled: false })
  // The file had no front matter, so a block is made for the one key. Switching the skill on again
  // must take the whole block away.
  expect(readFileSync(path, 'utf8')).toBe('---\ndisabled: true\n---\nDo it.')
  expect((await read())[1]).toMatchObject({ disabled: true })
  await invoke('skill:toggle', { sessionId, path, enabled: true })
  expect(readFileSync(path, 'utf8')).toBe('Do it.')
  const commented = '---\ndescription: "Does: it" # for the shop\n---\nDo it.'
  // Puts the line just before the closing dashes, the only ones followed by "Do".
  writeFileSync(path, commented.replace('---\nDo', 'enabled: false\n---\nDo'))
  await invoke('skill:toggle', { sessionId, path, enabled: true })
  // Only the added line may go. Quotes and the remark behind the description must survive, so the
  // file cannot simply be parsed and written anew.
  expect(readFileSync(path, 'utf8')).toBe(commented)
  const shared = { sessionId, path: join(project, '.agents/skills/b/SKILL.md'), enabled: false }
  await expect(invoke('skill:toggle', shared)).rejects.toThrow('no skill to be switched')
})

test('a skill whose tools are missing is refused before anything is sent', async () => {
  const { sessionId, invoke, ask, asked } = await openWorld({
    '.tarvo/skills/read/SKILL.md': skill(
      'Reads',
      'Read it.',
      'dependencies: [read_files, editor, apply_patch, skills, browser_login, secrets_run]\n',
    ),
    '.tarvo/skills/fly/SKILL.md': skill('Flies', 'Fly.', 'dependencies: [wings, read_files, wings, fuel]\n'),
  })
  // Each missing tool is named once, in the order of the file: "wings" stands there twice, and
  // "read_files" is available.
  await expect(invoke('session:send', { sessionId, text: '/fly' })).rejects.toThrow(
    'Skill "/fly" cannot run because these required tools are unavailable: wings, fuel. Enable',
  )
  // The refusal comes before the model is asked anything, so the person can correct the message.
  expect(asked()).toEqual([])
  expect(await ask('/read')).toContain('Read it.')
})

test('a session keeps the style that its person has chosen', async () => {
  const { config, sessionId, invoke, ask, asked, readTexts, restart } = await openWorld({})
  // Without this the command would answer in Spanish, and the texts below would not match.
  await config.set(language, 'en')
  // The three cases are no name, which lists the styles, an unknown name, and a known one.
  for (const [text, answer] of [
    ['/style', '- concise: short answers'],
    ['/style shouting', 'There is no style “shouting”.'],
    ['/style concise', 'in the style “concise”'],
  ] as const) {
    await invoke('session:send', { sessionId, text })
    await expect.poll(async () => (await readTexts(sessionId)).at(-1)).toContain(answer)
  }
  // The application answered all three itself, without a request to the model.
  expect(asked()).toEqual([])
  await restart()
  // This phrase belongs to the concise style, so the choice has outlived the restart.
  expect(await ask()).toContain('Begin with the result')
})
