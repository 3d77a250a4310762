/*
 * Shows the row for a side question in both of its outcomes, an answer and a failure.
 */
import type { Gallery } from '../../gallery/gallery.ts'
import { SideAnswerRow } from './SideAnswerRow.tsx'

/**
 * What both examples share. Each adds its own `status` and either `answer` or `error`; the row
 * draws Markdown only while `error` is undefined.
 */
const result = {
  kind: 'side-question-result',
  resultId: 'r',
  childSessionId: 'c',
  parentSessionId: 'p',
  anchorMessageId: 'm',
  completedAt: '2027-01-01T10:00:00.000Z',
  question: 'What does “idempotent” mean?',
}

export default {
  title: 'Side questions',
  examples: {
    Answer: (
      <SideAnswerRow
        news={{
          ...result,
          status: 'completed',
          answer: 'Doing it **twice** has the same effect as doing it once. `rm -f a` is idempotent.',
        }}
      />
    ),
    Failed: <SideAnswerRow news={{ ...result, status: 'failed', error: 'The model refuses to answer.' }} />,
  },
} satisfies Gallery
