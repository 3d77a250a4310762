/*
 * Checks how a schedule put into words becomes a cron pattern, a label and an end, with a scripted
 * answer in place of a model. A helper passes each answer through the real parsing and checks at a
 * fixed time in Madrid, and hands back the result together with the prompts sent. The cases cover
 * accepted answers, ends converted to UTC, and refusals told apart by code and message.
 */
import { expect, test } from 'vitest'
import { describeSchedule } from './describeSchedule.ts'

/**
 * A Friday, 12:00 in Madrid, which is two hours ahead of UTC in August. The 8:15 run of that day
 * is over, so the next one of WEEKDAYS is on Monday.
 */
const NOW = Date.parse('2026-08-21T10:00:00.000Z')
const WEEKDAYS = { cronPattern: '15 8 * * 1-5', scheduleLabel: 'De lunes a viernes a las 8:15' }

function describe(answer: object | string, input = {}) {
  const questions: string[] = []
  const ask = async ({ userPrompt }: { userPrompt: string }) => {
    questions.push(userPrompt)
    // A string goes through as it is, so that a test can send prose or broken JSON.
    return typeof answer === 'string' ? answer : JSON.stringify(answer)
  }
  const description = 'Cada día laborable a las ocho y cuarto'
  const described = describeSchedule(
    { description, timezone: 'Europe/Madrid', locale: 'es', ...input },
    { ask, now: () => NOW },
  )
  return { described, questions }
}

test('a time in words becomes a schedule with a sentence in the language of the person', async () => {
  // The braces before the JSON, the brace inside the label and the backslash at its end would each
  // mislead a search that just matches braces.
  const { described, questions } = describe(
    `Not {this}, but:\n\`\`\`json\n${JSON.stringify({ ...WEEKDAYS, scheduleLabel: 'A "}" \\' })}\n\`\`\``,
  )
  expect(await described).toEqual({ ...WEEKDAYS, scheduleLabel: 'A "}" \\', timezone: 'Europe/Madrid' })
  expect(questions[0]).toMatch(/laborable[^]*Europe\/Madrid[^]*2026-08-21T10:00:00.000Z \(.*12:00 there\)[^]*Spanish/)
})

test.each([
  ['2026-12-31', '2026-12-31T22:59:59.999Z'],
  ['2026-12-31T09:00Z', '2026-12-31T09:00:00.000Z'],
  ['2026-12-31T09:00:30+0100', '2026-12-31T08:00:30.000Z'],
  // The clock goes back in this night.
  ['2026-10-25T01:30', '2026-10-24T23:30:00.000Z'],
  ['2026-10-25T04:30', '2026-10-25T03:30:00.000Z'],
  [' ', undefined],
])('an end on %j is meant on the clock of the person', async (endsAt, expected) => {
  // Madrid is at UTC+1 in December, so the day that ends at 23:59:59.999 there ends at
  // 22:59:59.999Z.
  expect((await describe({ ...WEEKDAYS, endsAt }).described).endsAt).toBe(expected)
})

test.each([
  ['invalid-end-date', { ...WEEKDAYS, endsAt: '2026-02-31' }, 'not an ISO 8601 date'],
  ['invalid-end-date', { ...WEEKDAYS, endsAt: '2026-08-21T12:00' }, 'already in the past'],
  ['invalid-end-date', { ...WEEKDAYS, endsAt: 5 }, 'The model answered a non-text end date.'],
  // That day is a Friday, and over when it would run.
  ['invalid-end-date', { ...WEEKDAYS, endsAt: '2026-08-21' }, 'before its first run'],
  ['invalid-pattern', { ...WEEKDAYS, cronPattern: '@daily' }, 'expected 5 fields'],
  ['invalid-pattern', { ...WEEKDAYS, cronPattern: '0 9 31 2 *' }, 'No cron occurrence'],
  ['missing-label', { ...WEEKDAYS, scheduleLabel: ' ' }, 'in words'],
  ['unreadable-response', 'Every day!', 'The model answer carried no JSON object.'],
])('a schedule that nobody could mean is refused as %s: %j', async (code, answer, message) => {
  await expect(describe(answer).described).rejects.toMatchObject({ code, message: expect.stringContaining(message) })
})

test('no model is asked about an unknown time zone, and one that fails is told apart', async () => {
  const { described, questions } = describe(WEEKDAYS, { timezone: 'Marte/Olympus' })
  await expect(described).rejects.toMatchObject({ code: 'invalid-timezone' })
  // An empty list shows that the zone was refused before the prompt was sent.
  expect(questions).toEqual([])

  const cause = new Error('No credit')
  const ask = () => Promise.reject(cause)
  const input = { description: 'daily', timezone: 'UTC', locale: 'en' } as const
  await expect(describeSchedule(input, { ask })).rejects.toMatchObject({ code: 'model-unavailable', cause })
})
