/*
 * Takes dictations through `retry` from a failed state set by hand, so that no microphone or
 * recorder is needed, and checks the state they end in and what reaches the bridge. The audio
 * decoder is a stub whose answer each test decides. A transcription runs on its own after `retry`,
 * so the tests wait for the status that ends it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { dictationOf } from './dictation.ts'

const speech = new Blob(['…'], { type: 'audio/webm' })

/** Has the page read recordings as `decode` does. */
function retryWith(draftId: string, decode: () => Promise<Float32Array>) {
  const read = async () => {
    const sound = await decode()
    return { getChannelData: () => sound }
  }
  vi.stubGlobal(
    'OfflineAudioContext',
    class {
      decodeAudioData = read
    },
  )
  const dictation = dictationOf(draftId)
  // `retry` returns at once unless the state is `failed` and has `speech`. The code plays no part
  // in that.
  dictation.state.set({ status: 'failed', code: 'timeout', speech })
  dictation.retry('mine')
  return dictation
}

afterEach(() => vi.unstubAllGlobals())

test('a recording that ended as it began was not heard, and one that does not arrive is kept', async () => {
  // No recording ran, so `#hasSound` is false, and a failure to decode counts as nothing heard.
  const empty = retryWith('empty', () => Promise.reject(new Error('Unable to decode audio data')))
  await vi.waitUntil(() => empty.state.getState().status === 'failed', 60_000)
  expect(empty.state.getState()).toEqual({ status: 'failed', code: 'empty-transcript', speech: undefined })

  bridge.answer({ 'dictation:transcribe': () => Promise.reject(new Error('No connection')) })
  // A loudness of 0.5 is above the limit for silence, so sound is noted before the request fails,
  // and the speech is kept.
  const lost = retryWith('lost', async () => new Float32Array(2048).fill(0.5))
  await vi.waitUntil(() => lost.state.getState().status === 'failed', 60_000)
  expect(lost.state.getState()).toEqual({ status: 'failed', code: 'service-error', speech })
})

test('what is taken back while it is being read is not sent', async () => {
  const transcribe = vi.fn<() => { ok: true; text: string }>(() => ({ ok: true, text: 'Hello' }))
  bridge.answer({ 'dictation:transcribe': transcribe })
  const reading = Promise.withResolvers<Float32Array>()
  const begun = Promise.withResolvers<void>()
  // `begun` settles once decoding has started, so the cancel falls after the turn was taken and
  // before anything is sent.
  const first = retryWith('first', () => (begun.resolve(), reading.promise))
  await begun.promise
  first.cancel()
  reading.resolve(new Float32Array(2048).fill(0.5))

  // The second transcription waits for the first.
  const second = retryWith('second', async () => new Float32Array(2048).fill(0.5))
  await vi.waitUntil(() => second.state.getState().status === 'idle', 60_000)
  // The one call is that of `second`. `first` has sound, but `#send` finds its status changed and
  // returns before it invokes.
  expect(transcribe).toHaveBeenCalledTimes(1)
})
