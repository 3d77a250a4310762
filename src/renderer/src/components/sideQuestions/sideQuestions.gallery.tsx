import type { Gallery } from '../../gallery/gallery.ts'
import { SideAnswerRow } from './SideAnswerRow.tsx'

export default {
  title: 'Side questions',
  examples: {
    Answer: (
      <SideAnswerRow
        news={{
          kind: 'side-question-result',
          resultId: 'r',
          childSessionId: 'c',
          parentSessionId: 'p',
          anchorMessageId: 'm',
          status: 'completed',
          completedAt: '2027-01-01T10:00:00.000Z',
          question: 'What does “idempotent” mean?',
          answer: 'Doing it **twice** has the same effect as doing it once. `rm -f a` is idempotent.',
        }}
      />
    ),
  },
} satisfies Gallery
