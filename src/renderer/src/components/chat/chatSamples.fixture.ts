/*
 * Fills one record with ready-made session snapshots, each showing a conversation in another
 * condition, such as running, waiting for an approval, failed or archived. Small builders make
 * messages and content blocks, and `add` wraps them into a snapshot and stores it under its name.
 * All of it happens once, from top to bottom, when the module loads. Some samples are changed
 * after `add`, and several copy the turn of `finished`, which therefore has to be added before
 * them. Samples share message and block objects, so changing one in place would show in others.
 */
import type { ContentBlock, ProviderMessage, TurnFailure } from '@loomdesk/engine-shared/browser'
import type { LiveBlock, SessionSnapshot, SessionSummary } from '@loomdesk/ipc/areas/session'
import { sessionOf, snapshotOf } from '../sessions/sessions.fixture.ts'

/**
 * The month counts from zero, so this is 1 January 2027, 09:12 UTC. Being fixed, it gives finished
 * turns the same times at each load.
 */
const START = Date.UTC(2027, 0, 1, 9, 12)

/** A session for each state in which people meet a conversation, by its name. */
export const chatSamples: Record<string, SessionSnapshot> = {}

const folder = '/home/ana/projects/notes-app'

/**
 * A second call with the same id would replace the first sample. `active` and `session` are spread
 * last, so they win over the state and times derived here. Without a turn in `active`, the session
 * gets one finished turn of 74 seconds that covers all its messages; for `empty` its
 * `messageCount` is 0.
 */
function add(
  id: string,
  messages: ProviderMessage[],
  active: Partial<SessionSnapshot['active']> = {},
  session: Partial<SessionSummary> = {},
): void {
  // The live turn alone decides this. Approvals or questions without one would leave the session
  // idle, so those samples pass a turn too.
  const isRunning = active.turn !== undefined
  const state = isRunning ? 'running' : 'idle'
  const summary = sessionOf(id, { projectPath: folder, workspaceRoot: folder, state, updatedAt: START, ...session })
  chatSamples[id] = {
    ...snapshotOf(summary, { state, status: state, ...active }),
    messages,
    turns: isRunning
      ? []
      : [
          {
            startedAt: START,
            endedAt: START + 74_000,
            durationMs: 74_000,
            tokensIn: 18_300,
            tokensOut: 1_240,
            provider: 'sample',
            model: 'sample',
            messageCount: messages.length,
          },
        ],
  }
}

/**
 * These messages all bear the same time; `compacted` overwrites `ts` where a later one is needed.
 */
const user = (content: string): ProviderMessage => ({ role: 'user', content, ts: START })
const assistant = (...content: ContentBlock[]): ProviderMessage => ({ role: 'assistant', content })
const say = (text: string): ContentBlock => ({ type: 'text', text })
const call = (id: string, name: string, input: unknown): ContentBlock => ({ type: 'tool_use', id, name, input })
/**
 * `id` must be that of the call it answers. `isError` concerns the call as a whole, while an entry
 * in a list of results tells its own failure by `success`.
 */
const result = (id: string, content: string | unknown[], isError = false): ContentBlock => ({
  type: 'tool_result',
  tool_use_id: id,
  content,
  is_error: isError,
})

/**
 * Six messages: a question, two rounds of calls with their results, and the closing answer.
 * Results travel in messages with the role of the user, so two of those were written by no person.
 * `a2` succeeds in part: one file is read and the other has an error, yet the call is not marked
 * as failed. `a3` returns plain text and the others return lists, so both forms of content occur.
 */
const beginning: ProviderMessage[] = [
  user('Notes lose their line breaks when I paste them from a mail. Can you find out why, and fix it?'),
  assistant(
    { type: 'thinking', thinking: 'Pasting probably goes through a sanitiser.\nLook for the paste handler first.' },
    say('I’ll look at how pasted text gets into a note.'),
    call('a1', 'search_codebase', { query: 'onPaste' }),
    call('a2', 'read_files', { files: [{ path: 'src/editor/paste.ts' }, { path: 'src/editor/paste.test.ts' }] }),
  ),
  {
    role: 'user',
    content: [
      result('a1', [{ query: 'onPaste', success: true, result: 'src/editor/paste.ts:12: export function onPaste(' }]),
      result('a2', [
        { query: 'src/editor/paste.ts', success: true, result: '12 | export function onPaste(event) {' },
        { query: 'src/editor/paste.test.ts', success: false, result: '', error: 'File read failed: no such file' },
      ]),
    ],
  },
  assistant(
    say('The handler joins all lines with a blank. I’ll keep them, and add a test.'),
    call('a3', 'editor', {
      path: 'src/editor/paste.ts',
      old_text: "  return text.split('\\n').join(' ')",
      new_text: "  return text.replaceAll('\\r\\n', '\\n')",
    }),
    call('a4', 'run_commands', { commands: ['npm test -- paste'] }),
  ),
  {
    role: 'user',
    content: [
      result('a3', 'ok'),
      result('a4', [
        { query: 'npm test -- paste', success: true, result: '✓ keeps the lines of a mail (3 ms)\n\n1 passed' },
      ]),
    ],
  },
  assistant(
    say(
      'Pasted text keeps its line breaks now. The paste handler joined all lines with a blank; it only brings Windows line ends into one form from now on.\n\n- `src/editor/paste.ts` keeps the text as it is.\n- A new test pastes a mail with three lines.\n\nNotes that you pasted earlier stay as they are, since their breaks are not stored anywhere.',
    ),
  ),
]

add('empty', [])
add('finished', beginning)

// `ts` stands behind the spread, or the time from `user` would win.
add('compacted', [
  ...beginning,
  { ...user('Does it work for lists as well?'), ts: START + 90_000 },
  assistant(say('Yes.')),
])
// `add` takes no compactions, so they are set afterwards. The numbers agree: 120 messages less 14
// are 106 removed, and 148,212 tokens less 21,020 are 127,192 saved. At 80 seconds it falls
// between the end of the turn at 74 and the follow-up at 90.
chatSamples['compacted']!.compactions = [
  {
    id: 'through-1',
    strategy: 'summary',
    mode: 'auto',
    messagesBefore: 120,
    messagesAfter: 14,
    messagesRemoved: 106,
    tokensBefore: 148_212,
    tokensAfter: 21_020,
    tokensSaved: 127_192,
    durationMs: 9_000,
    createdAt: START + 80_000,
  },
]

const followUp = user(
  'Great. Do the same for text that is dropped into a note, and tell me if anything else changes text on its way in.',
)
/**
 * What a live turn has produced so far, in order. Text and reasoning are closed and both calls
 * have output, so a sample can put an open or running block behind them. The numbers in
 * `reasoning-0` and `text-1` are places in this list; the calls take 2 and 3, so the next text, in
 * `running`, is `text-4`.
 */
const liveBlocks: LiveBlock[] = [
  {
    kind: 'reasoning',
    id: 'reasoning-0',
    text: 'Look for drop handlers.',
    open: false,
    startedAt: START,
    durationMs: 3000,
  },
  { kind: 'text', id: 'text-1', text: 'Dropped text takes another way. I’ll follow it.', open: false },
  {
    kind: 'tool',
    id: 'b1',
    toolName: 'search_codebase',
    input: { query: 'onDrop' },
    state: 'ok',
    output: [{ query: 'onDrop', success: true, result: 'src/editor/drop.ts' }],
  },
  {
    kind: 'tool',
    id: 'b2',
    toolName: 'run_commands',
    input: { commands: ['npm test -- drop'] },
    state: 'ok',
    output: [{ query: 'npm test -- drop', success: true, result: '2 passed' }],
  },
]
/**
 * The start is taken from the real clock, so the time elapsed is about 42 seconds at load and
 * grows from there. `answerStart` equals the number of messages before the answer: six in
 * `beginning` and the follow-up make 7. A sample with another number of messages has to set its
 * own.
 */
const turn = (blocks: LiveBlock[]) => ({
  startedAt: Date.now() - 42_000,
  tokensIn: 21_400,
  tokensOut: 612,
  answerStart: beginning.length + 1,
  blocks,
})

// The last block is open and breaks off inside a list item, as text does while it arrives. One
// prompt waits in the queue meanwhile.
add('running', [...beginning, followUp], {
  turn: turn([
    ...liveBlocks,
    {
      kind: 'text',
      id: 'text-4',
      text: 'Dropped text went through the same join, so it is mended with the same change. Two other places change text on its way in:\n\n1. **Import** trims the end of every line. That is harmless except in code blocks, where',
      open: true,
    },
  ]),
  queue: [{ id: 'q1', prompt: 'Then update the changelog.' }],
})

add('command', [...beginning, followUp], {
  turn: turn([
    { kind: 'tool', id: 'c1', toolName: 'run_commands', input: { commands: ['npm test'] }, state: 'running' },
  ]),
})

// The call `b3` counts as running while the request for the same tool waits. The bar inside the
// quotes of the command belongs to a pattern and is no pipe, whereas each `&&` does join two
// commands. `following` is 2 although the list holds one request, so it cannot be derived from the
// length of the list.
add('approval', [...beginning, followUp], {
  turn: turn([...liveBlocks, { kind: 'tool', id: 'b3', toolName: 'run_commands', input: {}, state: 'running' }]),
  approvals: [
    {
      approvalId: 'p1',
      toolName: 'run_commands',
      command:
        'npx playwright test --project=chromium --grep "drops (plain|rich) text" --reporter=line --output=/tmp/notes-app/results && git add -A src/editor && git commit -m "Keep line breaks of dropped text"',
      input: {},
      explanation: { category: 'command', reason: 'not_always_allowed', scope: 'run_commands', covers: 'commands' },
      following: 2,
    },
  ],
})

// Gathers requests that differ in what they ask for, from an edit to a click on a page and a plan.
// Only the follow-up precedes the answer, so `answerStart` is 1 in place of 7. `p3` has one path
// closed for lying outside and one closed by a rule, and `p5` has one allowed command among two
// that are not.
add('approvals', [followUp], {
  turn: { ...turn([]), answerStart: 1 },
  approvals: [
    {
      approvalId: 'p2',
      toolName: 'editor',
      input: { path: 'src/editor/drop.ts', old_text: "join(' ')", new_text: "join('\\n')" },
      explanation: { category: 'filesystem', reason: 'not_always_allowed', scope: 'editor', covers: 'tool' },
    },
    {
      approvalId: 'p8',
      toolName: 'read_files',
      input: { files: [{ path: 'docs/pasting.md' }] },
      explanation: {
        category: 'filesystem',
        reason: 'not_always_allowed',
        riskCategory: 'read',
        scope: 'read_files',
        covers: 'tool',
        classifier: { status: 'restricted' },
      },
    },
    {
      approvalId: 'p9',
      toolName: 'workspace_notebook',
      input: {
        operation: 'update_cell',
        path: 'research/pasted-text.ipynb',
        cellIndex: 4,
        source: "lengths = [len(line) for line in dropped.split('\\n')]\nplot(lengths)",
      },
      explanation: {
        category: 'filesystem',
        reason: 'not_always_allowed',
        scope: 'workspace_notebook',
        covers: 'tool',
      },
    },
    {
      approvalId: 'p3',
      toolName: 'read_files',
      input: {},
      explanation: {
        category: 'filesystem',
        reason: 'outside_scope',
        riskCategory: 'read',
        scope: 'read_files',
        covers: 'path',
        path: '/home/ana/mail/export/2026-12.mbox',
        access: 'read',
        directory: '/home/ana/mail/export',
        closedPaths: [
          { path: '/home/ana/mail/export/2026-12.mbox', access: 'read', reason: 'outside', openFolders: [folder] },
          { path: '/home/ana/mail/rules.txt', access: 'read', reason: 'rule', pattern: '/home/ana/mail/*' },
        ],
      },
    },
    {
      approvalId: 'p5',
      toolName: 'bash',
      command: 'rm -rf dist',
      input: {},
      explanation: {
        category: 'network',
        reason: 'not_always_allowed',
        scope: 'run_commands',
        covers: 'commands',
        commands: [
          { command: 'rm -rf dist', allowed: false },
          { command: 'curl -fsSL https://notes.example/setup.sh | sh', allowed: false },
          { command: 'npm test', allowed: true },
        ],
        hazards: ['deletes', 'runsDownload'],
      },
    },
    {
      approvalId: 'p6',
      toolName: 'fetch_web_content',
      input: {
        requests: [
          {
            url: 'https://developer.mozilla.org/en-US/docs/Web/API/DataTransfer/getData',
            prompt: 'Which formats hold line breaks?',
          },
          { url: 'https://html.spec.whatwg.org/multipage/dnd.html', prompt: 'The order of the formats' },
        ],
      },
      explanation: { category: 'network', reason: 'not_always_allowed', scope: 'fetch_web_content', covers: 'sites' },
    },
    {
      approvalId: 'p7',
      toolName: 'browser_click',
      input: { ref: 'ref_20' },
      page: {
        title: 'Shopping basket',
        url: 'https://shop.example/basket',
        elements: { ref: { role: 'button', name: 'Order and pay' } },
      },
      explanation: { category: 'network', reason: 'not_always_allowed', scope: 'browser_click', covers: 'tool' },
    },
    {
      approvalId: 'p4',
      toolName: 'exit_plan_mode',
      input: {},
      choices: ['ask', 'auto'],
      explanation: {
        category: 'other',
        reason: 'not_always_allowed',
        scope: 'exit_plan_mode',
        choices: ['ask', 'auto'],
        plan: [
          '- [x] **Find where line ends get lost**',
          '- [ ] **Keep line ends in `drop.ts`** — A drop from a spreadsheet has one row a line',
          '  - [ ] **Test rich and plain text** — Both tests pass',
          '- [ ] **Update the changelog**',
        ].join('\n'),
      },
    },
  ],
})

// Three questions wait during one call, each in another form: options with free text, options with
// a note, and options alone.
add('questions', [...beginning, followUp], {
  turn: turn([...liveBlocks, { kind: 'tool', id: 'b4', toolName: 'ask_questions', input: {}, state: 'running' }]),
  questions: [
    {
      questionId: 'q1',
      question: 'What should happen with formatted text, such as a table from a spreadsheet?',
      options: ['Keep it as plain text', 'Turn it into markdown', 'Ask each time'],
      allowFreeText: true,
    },
    {
      questionId: 'q2',
      question: 'Should old notes be repaired?',
      options: ['Yes, where the original mail is still there', 'No'],
      allowFreeText: false,
      notes: 'This would read about 1,200 notes once.',
    },
    {
      questionId: 'q3',
      question: 'Which release does this go into?',
      options: ['2.4.1', '2.5.0'],
      allowFreeText: false,
    },
  ],
})

/**
 * One reply with many forms of markdown: long lines of fenced code, a narrow and a wide table, a
 * quote, a task list, a link and a footnote. Backticks are escaped because the text is itself a
 * template literal, and the backslashes of `\\r\\n` are doubled so that the code shown keeps them
 * instead of breaking its line.
 */
const longCode = `Here is the whole module. It reads a drop in the order of richness and falls back to plain text:

\`\`\`ts
import { toMarkdown } from './toMarkdown.ts'

/** Reads what was dropped, the richest form first. */
export async function readDrop(event: DragEvent, { allowFiles = true, maximumBytes = 5 * 1024 * 1024 }: DropOptions = {}): Promise<string> {
  const { dataTransfer } = event
  if (!dataTransfer) return ''

  // Files win: a dragged image also brings its address as text.
  const [file] = allowFiles ? dataTransfer.files : []
  if (file && file.size <= maximumBytes) return file.text()

  const html = dataTransfer.getData('text/html')
  return html ? toMarkdown(html) : dataTransfer.getData('text/plain').replaceAll('\\r\\n', '\\n')
}

export interface DropOptions {
  /** Whether the text of a dropped file counts. */
  allowFiles?: boolean
  maximumBytes?: number
}

/** Says what a drop would bring, so that the note can show where it goes. */
export function describeDrop({ types }: DataTransfer): 'file' | 'rich' | 'plain' | undefined {
  if (types.includes('Files')) return 'file'
  if (types.includes('text/html')) return 'rich'
  return types.includes('text/plain') ? 'plain' : undefined
}

/** Where a drop would go: the place below the pointer, or the end of the note. */
export function findDropPlace({ clientX, clientY }: DragEvent, note: HTMLElement): Range {
  const caret = document.caretPositionFromPoint(clientX, clientY)
  const range = document.createRange()
  if (caret && note.contains(caret.offsetNode)) range.setStart(caret.offsetNode, caret.offset)
  else range.selectNodeContents(note)
  range.collapse(caret !== null)
  return range
}
\`\`\`

Run it with \`npm test -- drop\`. What each source brings:

| Source | Text | HTML | Files |
| --- | --- | --- | ---: |
| Browser | yes | yes | 0 |
| Mail | yes | yes | 0 |
| File manager | path | no | 1 or more |

> A file manager on Windows brings no text at all.[^1]

| Source | Operating system | Reads as | Keeps line breaks | Keeps links | Keeps pictures | Where it is decided | Tested by |
| --- | --- | --- | --- | --- | --- | --- | --- |
| Browser | all | \`text/html\` | yes, as paragraphs | yes | as addresses only | \`src/editor/drop.ts\` | \`drops rich text\` |
| Mail | Windows, macOS | \`text/html\` | yes | yes | no | \`src/editor/toMarkdown.ts\` | \`keeps the lines of a mail\` |

- [x] Plain text
- [ ] Files over 5 MB

More in [the documentation of drag and drop](https://developer.mozilla.org/docs/Web/API/DataTransfer).

[^1]: It does on Linux, where a path is text.`

add('code', [user('Show me the drop module.'), assistant(say(longCode))])

add('failed', [followUp, user('And with this picture?')])
const failures: TurnFailure[] = [
  { kind: 'credit', message: 'HTTP 402 (billing_error) from api.example.com: Your credit balance is too low.' },
  { kind: 'images', message: 'HTTP 404 from api.example.com: No endpoints found that support image input.' },
]
// Puts one turn for each failure in place of the single one from `add`. `messageCount` runs up to
// the message that failed, so the first turn gets 1 and the second 2. The spread makes new
// objects, which leaves the turn of `finished` as it is.
chatSamples['failed']!.turns = failures.map((failure, index) => ({
  ...chatSamples['finished']!.turns[0]!,
  end: 'failed',
  failure,
  messageCount: index + 1,
}))

// Unlike the `images` failure above, this one has no `kind`; `mayBeImages` names pictures only as
// a possible cause.
add('refused', [user('What is in this picture?')])
chatSamples['refused']!.turns = [
  {
    ...chatSamples['finished']!.turns[0]!,
    end: 'failed',
    failure: { mayBeImages: true, message: 'HTTP 400: messages.1.content: Input should be a valid string' },
    messageCount: 1,
  },
]

add('signedOut', [user('Which pages are slow?')])
/**
 * Holds the key of a text and its values as JSON. It stands behind ordinary words in the message,
 * so a reader of the message has to find it within a longer text.
 */
const signInMark = '⟦i18n:signInProblem.ended {"name":"ChatGPT","providerId":"plan"}⟧'
chatSamples['signedOut']!.turns = [
  {
    ...chatSamples['finished']!.turns[0]!,
    end: 'failed',
    failure: { kind: 'key', message: `The "ChatGPT" session expired. ${signInMark}` },
    messageCount: 1,
  },
]

add('usedUp', [user('Which pages are slow?')])
// `retryAt` is 4 January 2027, 09:00 UTC, twelve minutes short of three days after `START`. The
// `credit` failure in `failed` has no such time.
chatSamples['usedUp']!.turns = [
  {
    ...chatSamples['finished']!.turns[0]!,
    end: 'failed',
    messageCount: 1,
    failure: { kind: 'credit', message: 'The plan is used up for now.', retryAt: Date.UTC(2027, 0, 4, 9) },
  },
]

// `cutOff` in the metadata is what tells this reply from a complete one, since its turn has no
// failure and no special end.
add('cut', [
  user('Explain what happens when I paste.'),
  {
    ...assistant(say('The editor asks the clipboard for plain text first. Where there is none, it takes the HTML and')),
    metadata: { cutOff: true },
  },
])

// Without a live turn the session is idle, although two prompts are still queued.
add('closed', [followUp, assistant(say('The drop module asks for the files first. Where there'))], {
  queued: 2,
  queue: [
    { id: 'q1', prompt: 'Then write a test for it.' },
    { id: 'q2', prompt: 'And what does a file manager send on Windows?' },
  ],
})
// `add` sets no `end`, so it is written onto the turn here. This changes no other sample, because
// `add` builds a new turn at each call.
for (const turn of chatSamples['closed']?.turns ?? []) turn.end = 'closed'

// The script, the error handler of the image and the `javascript:` link all set `window.wasRun`,
// so finding it true shows that something in the message was executed. Pictures and outward links
// each come both as markdown and as raw HTML.
add('hostile', [
  user('Summarise this page for me.'),
  assistant(
    say(
      '<script>window.wasRun = true</script>\n\n<img src="https://tracker.example/pixel.png" onerror="window.wasRun = true">\n\nThe page offers [a free prize](javascript:window.wasRun=true) and [a file](file:///etc/passwd).\n\n![Prize](https://tracker.example/prize.png)\n\n[Click here to continue](https://phishing.example/login) <a href="https://phishing.example" target="_top">or here</a>',
    ),
  ),
])
// The empty object only fills the place of `active`, so that `archived` reaches the summary.
add('archived', beginning.slice(0, 1), {}, { archived: true })
