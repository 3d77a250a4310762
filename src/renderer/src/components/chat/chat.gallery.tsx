import type { Gallery } from '../../gallery/gallery.ts'
import { AppStoreProvider, liveRuns } from '../../store/index.ts'
import { chatSamples } from './chatSamples.fixture.ts'
import { ChatView } from './index.ts'

liveRuns.patch('failed', { turnError: '401 Unauthorized: the key of the provider was refused (invalid_api_key)' })

const examples = {
  Empty: 'empty',
  Finished: 'finished',
  'Running turn': 'running',
  'Waiting for a decision': 'approval',
  'Other decisions': 'approvals',
  'Three questions': 'questions',
  'Long code': 'code',
  'Failed turn': 'failed',
  'Hostile reply': 'hostile',
  Archived: 'archived',
}

export default {
  title: 'Conversation',
  examples: Object.fromEntries(
    Object.entries(examples).map(([name, sessionId]) => [
      name,
      <div key={sessionId} className="flex h-150 rounded-block border border-border">
        <AppStoreProvider>
          <ChatView sessionId={sessionId} />
        </AppStoreProvider>
      </div>,
    ]),
  ),
  answers: {
    'session:list': () => Object.values(chatSamples).map(({ session }) => session),
    'session:snapshot': ({ sessionId }) => {
      const sample = chatSamples[sessionId]
      if (!sample) throw new Error(`There is no session "${sessionId}"`)
      return sample
    },
  },
} satisfies Gallery
