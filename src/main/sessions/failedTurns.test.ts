/*
 * Plays refusals of the provider to whole sessions and checks what remains of a failed turn: its
 * reason, its single prompt and the way to go on. Both tests end with a restart, so what they
 * expect must come from disk and not from memory.
 */
import { expect, test } from 'vitest'
import { isTurnEnd } from './openSessions.fixture.ts'
import { prepareWorld } from './prepareWorld.fixture.ts'

test('a failed turn says why for good, and is tried again without a second prompt', async () => {
  const { account, server, project, start, restart } = await prepareWorld()
  // The provider's message repeats the account's key, which must come out as `[redacted]` below.
  const refusal = { fail: 402, message: 'Your credit is used up. Key: sk-pretend' }
  // Two refusals for the first message and its retry, then an answer for the retry after the
  // restart.
  server.play([refusal, refusal, 'Done.'])
  const first = await start()
  await first.providers.upsertProvider({ ...account, apiKey: 'sk-pretend' })
  const { id: sessionId } = first.create(project)
  await first.sessions.delivery.send({ sessionId, text: 'Hello' })
  await first.event(isTurnEnd)
  await first.sessions.delivery.retry({ sessionId })
  await first.event(isTurnEnd, 2)
  const { turns } = await first.sessions.readSnapshot(sessionId)
  // The array must match in length too: two failed attempts show as one turn.
  expect(turns).toMatchObject([
    {
      end: 'failed',
      failure: { kind: 'credit', message: expect.stringMatching(/: Your credit is used up\. Key: \[redacted\]$/) },
    },
  ])

  const { sessions, event, readTexts } = await restart(first)
  await sessions.delivery.retry({ sessionId })
  await event(isTurnEnd)
  await expect(readTexts(sessionId)).resolves.toStrictEqual(['Hello', 'Done.'])
  expect(sessions.turnLog.read(sessionId)).toMatchObject([{ failure: { kind: 'credit' } }, { end: 'done' }])
})

test.each([
  ['the image', 'Images are not supported.', { kind: 'images' }],
  ['its form', 'messages.1.content: Input should be a valid string', { mayBeImages: true }],
])(
  'a conversation whose model refuses %s goes on without images, also after a restart',
  async (_, message, failure) => {
    const { server, project, start, restart } = await prepareWorld()
    // The first entry looks at the request: it fails as long as the body holds an image, and
    // answers otherwise.
    server.play([
      ({ body }) => (JSON.stringify(body).includes('image_url') ? { fail: 400, message } : 'I see none.'),
      'Still none.',
    ])
    const first = await start()
    const { id: sessionId } = first.create(project)
    await first.sessions.delivery.send({ sessionId, text: 'Look', images: ['data:image/png;base64,iVBORw0KGgo='] })
    await first.event(isTurnEnd)
    expect(first.sessions.turnLog.read(sessionId)).toMatchObject([{ failure }])
    // Takes the images out of the stored conversation, not just out of one request. That is why
    // the restart below needs no such flag.
    await first.sessions.delivery.retry({ sessionId, withoutImages: true })
    await first.event(isTurnEnd, 2)

    const { sessions, event, readTexts } = await restart(first)
    await sessions.delivery.send({ sessionId, text: 'And now?' })
    await event(isTurnEnd)
    await expect(readTexts(sessionId)).resolves.toStrictEqual(['Look', 'I see none.', 'And now?', 'Still none.'])
  },
)
