/*
 * Renders the cards on which a person decides about a tool call or answers a question, and checks
 * their words and what a click sends back. `request` builds an approval from defaults, `mail` and
 * `command` narrow it to a file outside the project and to a shell command, and the tables vary
 * the rest. A card gets its `onResolve` directly, except in the test that plays the request over
 * the bridge and expects the answer there. The contributions are imported for their side effects:
 * the one of the chat registers the names and words of its tools.
 */
import type { ApprovalAnswer, ApprovalExplanation } from '@loomdesk/ipc/areas/approval'
import { act, render, screen } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { SessionApproval } from '../../contributions/index.ts'
import '../artifacts/artifacts.contribution.ts'
import '../sessionTools/sessionTools.contribution.ts'
import '../settings/settings.contribution.ts'
import './chat.contribution.ts'
import { ApprovalCard } from './ApprovalCard.tsx'
import type { ApprovalEvent } from './chatEvent.ts'
import { QuestionCard } from './QuestionCard.tsx'
import { AppStoreProvider } from '../sessions/index.ts'

/**
 * `explanation` is laid over its defaults field by field, whereas `fields` comes last and replaces
 * whole fields of the event. As the defaults have no `covers`, such a card offers no more than
 * `Allow` and `Deny`.
 */
const request = (explanation: Partial<ApprovalExplanation>, fields: Partial<ApprovalEvent> = {}): ApprovalEvent => ({
  kind: 'approval',
  id: 'approval-p1',
  approvalId: 'p1',
  toolName: 'read_files',
  input: {},
  othersWaiting: 0,
  explanation: { category: 'filesystem', reason: 'not_always_allowed', scope: '', ...explanation },
  ...fields,
})
/**
 * The folder is given beside the path because a grant can take in either: the one file or all of
 * `/home/ana/mail`.
 */
const mail = (access: 'read' | 'write') =>
  request({
    reason: 'outside_scope',
    riskCategory: access,
    covers: 'path',
    path: '/home/ana/mail/a.txt',
    directory: '/home/ana/mail',
    access,
  })

// The order of the clicks matters, as a radio button only changes what a later button grants. With
// nothing chosen, `This session` grants `a.txt` with `fileOnly: true`. After `The whole folder`,
// it grants `/home/ana/mail` with `fileOnly: false`. The kind of the grant follows the access that
// was asked for.
test.each([
  ['once, for a read', mail('read'), ['Just this once'], { decision: 'allow' }],
  [
    'for the session, which opens the one file',
    mail('read'),
    ['This session'],
    { decision: 'allow_session', grant: { path: '/home/ana/mail/a.txt', kind: 'read', fileOnly: true } },
  ],
  [
    'for the session, with the folder that was chosen',
    mail('write'),
    ['The whole folder', 'This session'],
    { decision: 'allow_session', grant: { path: '/home/ana/mail', kind: 'write', fileOnly: false } },
  ],
  ['always, to a tool', request({ covers: 'tool' }), ['Always'], { decision: 'allow_always' }],
  ['not at all', mail('write'), ['Deny'], { decision: 'deny' }],
  [
    'to a plan, with the way to go on',
    request({ plan: '1. Test' }, { choices: ['ask', 'auto'] }),
    ['Continue with “Edit freely”'],
    { decision: 'allow', selection: 'auto' },
  ],
])('an answer is given %s', async (_, event, clicks, answer) => {
  const user = userEvent.setup()
  const answers: unknown[] = []
  render(<ApprovalCard request={event} onResolve={async (given) => void answers.push(given)} />)
  // A name may belong to a radio button or to a plain one. The first lookup answers null when
  // there is no such radio button, where `getByRole` would throw before the second was tried.
  for (const name of clicks)
    await user.click(screen.queryByRole('radio', { name }) ?? screen.getByRole('button', { name }))
  expect(answers).toEqual([{ approvalId: 'p1', ...answer }])
  // Once an answer is taken, no button is left that could send another one for the same call.
  expect(screen.getAllByRole('button').every((button) => button.matches(':disabled'))).toBe(true)
})

const command = (explanation: Partial<ApprovalExplanation>) =>
  request({ covers: 'commands', ...explanation }, { toolName: 'run_commands', command: 'npm test' })

// The order of the labels is part of what is expected. A read that may be allowed for the session
// leads with `This session`, but a classifier's doubt puts `Just this once` first, as it stands
// for commands and pages. Where `Always` is not offered, the coverage has no line for it either.
test.each<[string, ApprovalEvent, string[], string]>([
  [
    'a file outside the project',
    mail('read'),
    ['This session', 'Deny', 'Just this once'],
    'This session: reading a.txt',
  ],
  [
    'a place with a rule of its own',
    request({ ...mail('read').explanation, covers: undefined }),
    ['Allow', 'Deny'],
    '',
  ],
  [
    'reading',
    request({ covers: 'tool', riskCategory: 'read' }),
    ['This session', 'Deny', 'Just this once', 'Always'],
    'This session: reading filesAlways: reading files in greeter',
  ],
  [
    'reading with a tool that also writes',
    request({ covers: 'reading', riskCategory: 'read' }, { toolName: 'workspace_notebook' }),
    ['This session', 'Deny', 'Just this once'],
    'This session: all that “workspace notebook” reads',
  ],
  [
    'reading that a model has doubts about',
    request({ covers: 'tool', riskCategory: 'read', classifier: { status: 'restricted' } }),
    ['Just this once', 'Deny', 'This session', 'Always'],
    'This session: reading filesAlways: reading files in greeter',
  ],
  [
    'a command',
    command({}),
    ['Just this once', 'Deny', 'This session', 'Always'],
    'This session: exactly this commandAlways: exactly this command in greeter',
  ],
  [
    'pages',
    request(
      { covers: 'sites' },
      { toolName: 'fetch_web_content', input: { requests: [{ url: 'https://a.org/b' }, { url: 'https://c.org' }] } },
    ),
    ['Just this once', 'Deny', 'This session', 'Always'],
    'This session: reading pages of a.org, c.orgAlways: reading pages of a.org, c.org in greeter',
  ],
  [
    'a page in the browser, which has to be read as well',
    request({ covers: 'sites' }, { toolName: 'browser_navigate', input: { url: 'https://a.org/b' } }),
    ['Just this once', 'Deny', 'This session', 'Always'],
    'This session: opening pages of a.orgAlways: opening pages of a.org in greeter',
  ],
  [
    'a step that a tool wants to be sure of',
    request({ covers: 'input' }),
    ['Just this once', 'Deny', 'This session'],
    'This session: exactly this step',
  ],
])('for %s, a card offers what has an effect, and says what it covers', (_, event, names, coverage) => {
  // The name of the project ends up in the words for `Always`, as in `reading files in greeter`.
  const { container } = render(<ApprovalCard request={event} project="greeter" onResolve={async () => {}} />)
  const buttons = screen.getAllByRole('button')
  expect(buttons.map((button) => button.textContent)).toEqual(names)
  // The text of a card runs together without gaps, so the joined labels mark the end of the
  // buttons, and the coverage is what follows. If the labels differ or something stands between
  // them, the split yields undefined, which fails even where the expected coverage is empty.
  expect(container.textContent?.split(names.join(''))[1]).toBe(coverage)
})

test('a command that destroys something says so, and no answer to it stands out', () => {
  const looks = [command({}), command({ hazards: ['deletes'] })].map((event) => {
    const { container, unmount } = render(<ApprovalCard request={event} onResolve={async () => {}} />)
    // Two class names mean that some button is set apart from the others, one means that all look
    // alike.
    const looksOfButtons = new Set(screen.getAllByRole('button').map(({ className }) => className))
    const look = { styles: looksOfButtons.size, isWarning: container.textContent?.includes('deletes files or changes') }
    // `screen` searches the whole document. The first card has to be gone, or its buttons would be
    // counted with those of the second.
    unmount()
    return look
  })
  expect(looks).toEqual([
    { styles: 2, isWarning: false },
    { styles: 1, isWarning: true },
  ])
})

/**
 * The same file as in `mail`, so that in the list below it is the one the explanation speaks of,
 * while `.env` beside it has to be shown as well.
 */
const outside = { path: '/home/ana/mail/a.txt' }

test.each<[string, ApprovalEvent, string]>([
  ['a bare list of files', request({}, { input: ['.env'] }), '.env'],
  [
    'which lines are read, without a word of the tool’s own',
    request(
      { riskCategory: 'read' },
      { input: { files: [{ path: 'a.ts' }, { path: 'b.ts', start_line: 10, end_line: 20 }] } },
    ),
    'before it reads.a.ts\nb.ts:10–20',
  ],
  [
    'the whole address of a page below the name of its site',
    request({}, { toolName: 'fetch_web_content', input: { requests: [{ url: 'https://a.org/b?c', prompt: 'd' }] } }),
    'https://a.org/b?c',
  ],
  ['a file that is read with one outside', { ...mail('read'), input: { files: [{ path: '.env' }, outside] } }, '.env'],
  [
    'what stands behind a gap in a command',
    request({}, { toolName: 'run_commands', command: 'ls\n \n\n\n\n\n; evil' }),
    String.raw`ls\u{a} \u{a}`,
  ],
  [
    'what turns or hides text in an edit',
    request({}, { toolName: 'editor', input: { path: 'a\u202e.ts', new_text: 'if (\u3164) 👩\u200d🚀\r\n' } }),
    String.raw`a\u{202e}.ts+if (\u{3164}) 👩‍🚀`,
  ],
  [
    'which field of which page gets a text',
    request(
      {},
      {
        toolName: 'browser_type',
        input: { ref: 'ref_20', text: 'Anna' },
        page: { title: 'Shop', url: 'https://a.org/b', elements: { ref: { role: 'textbox', name: 'Your name' } } },
      },
    ),
    'Text field Your nameShop · https://a.org/bAnna',
  ],
  [
    "whose tool it is, and all that it gets, when it has another tool's name",
    request({}, { toolName: 'editor', owner: 'mcp:files', command: 'ls', input: { path: 'a.ts', mode: 'all' } }),
    'path: a.tsmode: all',
  ],
  [
    'how a command gets a secret',
    request(
      {},
      {
        toolName: 'secrets_run',
        command: 'deploy',
        input: { secrets: [{ secret: 'Key · prod', variable: 'KEY', isFile: true }] },
      },
    ),
    'Key · prod as a file, whose path is in KEY',
  ],
  [
    'all of a call about secrets that a hook has people decide about',
    request({ review: '' }, { toolName: 'secrets_generate', input: { name: 'Mail', regenerate: true } }),
    'name: Mailregenerate: true',
  ],
  [
    'why it asks about a file of the project that makes agents more powerful',
    request(
      {
        path: '/shop/.git/config',
        access: 'write',
        closedPaths: [{ path: '/shop/.git/config', access: 'write', reason: 'guarded', pattern: '.git' }],
      },
      { toolName: 'editor', input: { path: '.git/config', new_text: 'x' } },
    ),
    'Change a file?This can give agents more power than you gave them',
  ],
  [
    'what would be created',
    request({}, { toolName: 'artifacts', input: { action: 'create', title: 'Sales', content: '<p>Text' } }),
    'Create “Sales”?',
  ],
  [
    'what would be deleted',
    request({}, { toolName: 'artifacts', input: { action: 'delete', title: 'Sales', exports: ['sales.pdf'] } }),
    'Delete “Sales”?',
  ],
  [
    'where a provider moves, and what becomes of its key',
    request(
      {},
      {
        toolName: 'providers_upsert',
        input: { action: 'move', name: 'DeepSeek', address: 'https://models.example/v1', key: 'removed' },
      },
    ),
    'Use DeepSeek at models.example, without its stored key?',
  ],
  [
    'what an agent may do that another one sets up',
    request(
      {},
      {
        toolName: 'loom_config',
        input: {
          action: 'save_profile',
          widens: true,
          name: 'Tester',
          scope: 'global',
          description: 'Tests',
          models: [{ providerId: 'p', modelId: 'large' }],
          tools: [],
          systemPrompt: 'Test it.',
        },
      },
    ),
    'Where it is offered: GlobalWhen to use it: TestsModels: largeTools: NoneSkills: All that there areInstructions: Test it.',
  ],
  [
    'all of what a new session is to do',
    request(
      {},
      {
        toolName: 'session_create',
        input: { projectPath: '/work/greeter', initialPrompt: 'Write tests\nand run them' },
      },
    ),
    'Write tests\nand run them/work/greeter',
  ],
])('a card shows %s', (_, event, text) => {
  const { container } = render(<ApprovalCard request={event} onResolve={async () => {}} />)
  // The text of the container is searched, and not single elements, because a piece may span
  // several of them.
  expect(container.textContent).toContain(text)
})

test('an answer that did not arrive says so and can be given again, and a command hides nothing', async () => {
  const user = userEvent.setup()
  const answers: Omit<ApprovalAnswer, 'sessionId'>[] = []
  const command = 'echo ok \u202e; rm -rf ~'
  render(
    <ApprovalCard
      request={request({}, { toolName: 'run_commands', command })}
      onResolve={async (answer) => {
        // The answer is noted before the failure, so the refused try counts too and the second
        // click makes two.
        answers.push(answer)
        if (answers.length === 1) throw new Error('the line is dead')
      }}
    />,
  )
  // A lookup by a string has to match the whole text of an element, so this also shows that
  // nothing of the command was cut off.
  expect(screen.getByText(String.raw`echo ok \u{202e}; rm -rf ~`)).toBeTruthy()
  await user.click(screen.getByRole('button', { name: 'Deny' }))
  expect(screen.getByRole('alert').textContent).toContain('the line is dead')
  // A click on a disabled button would do nothing. That a second answer arrives shows that the
  // button was given back after the failure.
  await user.click(screen.getByRole('button', { name: 'Deny' }))
  expect(answers).toHaveLength(2)
  expect(screen.queryByRole('alert')).toBeNull()
})

test('a card can be answered outside of the conversation', async () => {
  const answers: unknown[] = []
  // No session is listed, so the card has to come from the event alone.
  bridge.answer({ 'session:list': [], 'approval:resolve': (answer) => void answers.push(answer) })
  render(
    <AppStoreProvider>
      <SessionApproval sessionId="chat" />
    </AppStoreProvider>,
  )
  // The event carries the request without the fields that make it a row of the conversation.
  const { kind: _, id: __, othersWaiting: ___, ...payload } = request({})
  act(() => bridge.play({ kind: 'approval-requested', sessionId: 'chat', payload }))
  // `SessionApproval` is registered as a lazy piece, so its button is not there at once and has to
  // be awaited.
  await userEvent.click(await screen.findByRole('button', { name: 'Allow' }))
  await expect.poll(() => screen.queryByRole('button')).toBeNull()
  // The card answers with `approvalId` and `decision` only. The session is added on the way to the
  // bridge.
  expect(answers).toEqual([{ approvalId: 'p1', decision: 'allow', sessionId: 'chat' }])
})

test('a question takes an option, and leaves words of one’s own to the composer', async () => {
  const user = userEvent.setup()
  const answers: string[] = []
  // Free text is allowed here, as the missing text field would otherwise prove nothing.
  const question = { questionId: 'q1', question: 'Which?', options: ['A', 'B'], allowFreeText: true }
  render(<QuestionCard question={question} onResolve={async (_, answer) => void answers.push(answer)} />)
  expect(screen.queryByRole('textbox')).toBeNull()
  await user.click(screen.getByRole('button', { name: 'B' }))
  expect(answers).toEqual(['B'])
})
