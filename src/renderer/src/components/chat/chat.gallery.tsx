/*
 * Shows the conversation in its various states, with prepared answers to the calls that it makes.
 * A label leads to a session id, a `ChatView` within a store of its own is drawn for that id, and
 * `session:snapshot` answers with the sample of the same id. Further decisions and the ends of
 * background work need no session and are drawn straight from their data. An answer on one of
 * those separate cards is rejected, so that its failure can be seen too.
 */
import type { Gallery } from '../../gallery/gallery.ts'
import { AppStoreProvider } from '../sessions/index.ts'
import { ApprovalCard } from './ApprovalCard.tsx'
import { BackgroundNoticeRow } from './BackgroundNoticeRow.tsx'
import { chatSamples } from './chatSamples.fixture.ts'
import { ChatView } from './index.ts'

/**
 * The values are keys of `chatSamples`. A new label needs a sample under its value, or the
 * snapshot for it throws.
 */
const examples = {
  Empty: 'empty',
  Finished: 'finished',
  'Summed up': 'compacted',
  'Running turn': 'running',
  'Waiting for a decision': 'approval',
  'Waiting for several decisions': 'approvals',
  'Three questions': 'questions',
  'Long code': 'code',
  'Failed turn': 'failed',
  'Refused request with images': 'refused',
  'Ended sign-in': 'signedOut',
  'Used-up plan': 'usedUp',
  'Cut answer': 'cut',
  'Closed in the middle': 'closed',
  'Hostile reply': 'hostile',
  Archived: 'archived',
}

const job = { jobId: 'j1', sessionId: 'finished', name: 'Unit tests', kind: 'local', status: 'failed', exitCode: 1 }
/**
 * Shared by two notices, one for a monitor that found its match and one for a monitor that stopped
 * with an error.
 */
const monitor = { monitorId: 'm1', source: { kind: 'command', id: 'Storefront on port 3000' }, pattern: 'success' }
/**
 * The keys become the ids of the rows. A row takes its payload as a string, so the objects are
 * turned into JSON before they are handed over, while `text` goes as it is and shows a payload of
 * plain words. The 420_000 milliseconds are seven minutes.
 */
const notices = {
  job: { ...job, durationMs: 420_000, stdoutTail: '12 passed, 1 failed\n' },
  match: { ...monitor, status: 'triggered', match: 'state: success' },
  over: { ...monitor, status: 'stopped', error: 'The background job has ended without a match.' },
  push: { unpublishedBranch: 'plan/checkout-abcd1234', remote: 'origin', error: 'No route' },
  proposals: { proposedMemories: 2 },
  text: 'The log says: ready',
}

export default {
  title: 'Conversation',
  examples: {
    ...Object.fromEntries(
      Object.entries(examples).map(([name, sessionId]) => [
        name,
        <div key={sessionId} className="flex h-150 rounded-block border border-border">
          <AppStoreProvider>
            <ChatView sessionId={sessionId} />
          </AppStoreProvider>
        </div>,
      ]),
    ),
    // The first one is shown above.
    'Other decisions': (
      <div className="flex max-w-180 flex-col gap-4">
        {chatSamples['approvals']?.active.approvals.slice(1).map((request) => (
          <ApprovalCard
            key={request.approvalId}
            request={{ kind: 'approval', id: request.approvalId, ...request, othersWaiting: 0 }}
            onResolve={() => Promise.reject(new Error('The connection was lost.'))}
          />
        ))}
      </div>
    ),
    'Ends of background work': (
      <div className="max-w-180">
        {Object.entries(notices).map(([id, news]) => (
          <BackgroundNoticeRow key={id} id={id} payload={typeof news === 'string' ? news : JSON.stringify(news)} />
        ))}
      </div>
    ),
  },
  answers: {
    'team:activeOrganization': { ok: true, activeOrganizationId: 'personal', organizations: [], permissions: [] },
    'session:list': () => Object.values(chatSamples).map(({ session }) => session),
    'session:snapshot': ({ sessionId }) => {
      // The error names the id that has no sample. Answering undefined instead would leave the
      // view to deal with a snapshot that is not there.
      const sample = chatSamples[sessionId]
      if (!sample) throw new Error(`There is no session "${sessionId}"`)
      return sample
    },
    'provider:list': [
      {
        id: 'plan',
        type: 'openai-codex-oauth',
        name: 'ChatGPT',
        authMode: 'oauth-native',
        alias: 'chat1',
        hasApiKey: true,
      },
    ],
    'provider:oauthStatus': { connected: false },
  },
} satisfies Gallery
