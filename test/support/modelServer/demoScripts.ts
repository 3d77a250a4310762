/*
 * Holds the scripts that a person can start by typing their name. `findScript` compares the lines
 * of the user's messages with the keys, from the latest message back, and counts the answers given
 * since the match; without a match it takes the script under `*`. Each entry of a script stands
 * for one answer: a text, one part, a list of parts, or a function that builds it from the
 * request. An entry that calls a tool is usually followed by one that comments on the result,
 * often through `quoteResults`.
 */
import type { ModelRequest } from './modelServer.ts'
import type { AnswerPart, Scripts } from './script.ts'

/**
 * This call and the next are shared by several scripts. They hold no id, because `AnswerStream`
 * gives each call a fresh one when it is played.
 */
const README = { call: 'read_files', input: { files: [{ path: 'README.md' }] } }
const LIST_FILES = { call: 'run_commands', input: { commands: ['ls'] } }
/**
 * Serves both as the path that the scripts write to and as the text by which `writeNotes`
 * recognizes existing notes, so the two stay in step.
 */
const NOTES = 'pretend-notes.md'
/** Harmless to read, and on every machine. */
const HOSTS_FILE = process.platform === 'win32' ? String.raw`C:\Windows\System32\drivers\etc\hosts` : '/etc/hosts'

/**
 * A bare fragment with no styles of its own, which the `report` script passes to the `artifacts`
 * tool as content.
 */
const REPORT = `<p>A report has a look, which you can change.</p>
<table><tr><th>Written by</th><th>Thoughts</th></tr><tr><td>a script</td><td>none</td></tr></table>`

/**
 * Backticks and `${` inside the sample code are escaped, as the whole is a template literal. The
 * one expression that is evaluated, near the end, adds twelve numbered sections, each with the
 * same sentence eight times, to make the answer long enough to scroll.
 */
const LONG_ANSWER = `# How a request travels

A model answers **piece by piece**. What you read here was written by a script, so nothing of it is *thought*, but it
has every shape that an answer can have.

## The road

1. The composer hands the message to the main process.
2. The agent loop builds a request:
   - the system prompt,
   - the conversation so far,
   - the tools that the agent may use.
3. The gateway sends it, and the pieces come back.

> A quotation stands out. It may run over several lines, as this one does, so that one sees how it is set when it does
> not fit on the first.

## Code

\`\`\`ts
interface Greeting {
  name: string
  isFormal?: boolean
}

export function greet({ name, isFormal = false }: Greeting): string {
  // A very long line shows whether the block scrolls by itself or pushes the conversation out of the window, which it must never do.
  return isFormal ? \`Good day, \${name}.\` : \`Hello, \${name}!\`
}
\`\`\`

\`\`\`sh
git switch -c greeting && npm test
\`\`\`

\`\`\`diff
- return 'Hello'
+ return greet({ name })
\`\`\`

## A table

| Piece | Comes from | Size | Remark |
|---|---|---:|---|
| text | the model | 1 to 5 tokens | many of them |
| reasoning | the model | the same | only when thinking is on |
| tool call | the model | one | its arguments come in pieces |
| tool result | this machine | up to 50 kB | shortened in the middle |

Words such as \`npm run check\` stand inside a sentence, and [a link](https://example.org) leads out of it.

- [x] a finished task
- [ ] an open one

${Array.from({ length: 12 }, (_, index) => `### Section ${index + 1}\n\n${'This paragraph is here for its length. '.repeat(8)}`).join('\n\n')}

That was all.`

/** For everyone who tries the application without a key. The agent's tools do their real work. */
export const demoScripts: Scripts = {
  hello: ['Hello! I am a pretend model: I play scripts. Type **help** to see them all.'],
  think: [
    [{ think: 'They want to see me think. I weigh this against that, and that against this.' }, 'I thought first.'],
  ],
  long: [LONG_ANSWER],
  slow: [
    [
      { wait: 3000 },
      { pace: 400 },
      'This answer takes its time, so that you can stop it, steer it or queue a message.',
    ],
  ],
  read: [['I read the readme.', README], quoteResults],
  edit: [
    (request) => ['I write my notes.', writeNotes(request)],
    // Where another conversation has left some, the first call fails and this one does not.
    [
      'Now I add a line before them.',
      { call: 'editor', input: { path: NOTES, insert_line: 1, new_text: 'I stand first.' } },
    ],
    `Done: see \`${NOTES}\`.`,
  ],
  report: [
    { call: 'tool_search', input: { name: 'artifacts', load: true } },
    { call: 'artifacts', input: { action: 'create', title: 'Pretend report', content: REPORT } },
    'My report stands beside our conversation, where you can make a PDF of it.',
  ],
  question: [
    [
      'Before I begin, I need to know something.',
      {
        call: 'ask_question',
        input: { question: 'What shall I write about?', options: ['The weather', 'The sea'], allowFreeText: true },
      },
    ],
    quoteResults,
  ],
  outside: [
    ['I read a file outside the project.', { call: 'read_files', input: { files: [{ path: HOSTS_FILE }] } }],
    quoteResults,
  ],
  run: [
    ['I run a command.', { call: 'run_commands', input: { commands: ['git status --short', 'ls'] } }],
    quoteResults,
  ],
  several: [
    [
      'I ask for three things at once.',
      README,
      { call: 'search_codebase', input: { queries: ['export function'] } },
      { call: 'run_commands', input: { commands: ['sleep 2 && echo rested'] } },
    ],
    quoteResults,
  ],
  work: [
    [{ think: 'First I need to know what this is.' }, 'I read the readme.', README],
    ['I look around.', { call: 'glob', input: { pattern: '**/*.md' } }, LIST_FILES],
    (request) => [{ think: 'That is enough to begin.' }, writeNotes(request)],
    [{ call: 'run_commands', input: { commands: [`cat ${NOTES}`] } }],
    'I read the readme, looked around, wrote my notes and checked them.',
  ],
  unknown: [['I call a tool that does not exist.', { call: 'make_coffee', input: { cups: 2 } }], quoteResults],
  'rate limit': [{ fail: 429, retryAfter: 3 }, 'The second attempt went through.'],
  'wrong key': [{ fail: 401 }],
  broken: [['The connection breaks in the middle of this', { end: 'broken' }]],
  'cut short': [['This answer reached its limit before it', { end: 'max-tokens' }], 'was whole, and this is its end.'],
  help: [listScripts],
  '*': [listScripts],
}

/**
 * Builds the list from the keys when it is played, so a new script shows up in the help by itself.
 * It can name `demoScripts`, which in turn contains this function, because it runs only after that
 * constant is set.
 */
function listScripts(): string {
  // `*` is the fallback and not a word to send.
  const names = Object.keys(demoScripts).filter((name) => name !== '*')
  return `I am a pretend model. Send one of these words, and I play its script:\n\n${names.map((name) => `- **${name}**`).join('\n')}`
}

/** Begins the notes, or adds to those that the conversation has met: whoever plays a script again has some. */
function writeNotes({ turns }: ModelRequest): AnswerPart {
  // Searches the tool results of the whole conversation for the file's name. In `work`, the glob
  // and `ls` that come first can mention notes left by another conversation; `edit` looks at
  // nothing beforehand.
  const isThere = turns.some(({ results }) => results.some(({ text }) => text.includes(NOTES)))
  // With `insert_line` the editor is asked to add to the file; without it, the call holds just the
  // path and the new text.
  const input = isThere ? { insert_line: 1, new_text: 'I was here again.' } : { new_text: 'I was here.\n' }
  return { call: 'editor', input: { path: NOTES, ...input } }
}

/**
 * Shows what the tools answered to the calls just made. Those results are in the last turn, one
 * block for each, so `several` gives three blocks; without results the answer is an empty text.
 */
function quoteResults({ turns }: ModelRequest): string {
  const results = turns.at(-1)?.results ?? []
  // The fence has four backticks, so that a result which contains a block with three does not end
  // it early. Each result is cut after 2000 characters.
  return results.map(({ text }) => `The tool answered:\n\n\`\`\`\`\n${text.slice(0, 2000)}\n\`\`\`\``).join('\n\n')
}
