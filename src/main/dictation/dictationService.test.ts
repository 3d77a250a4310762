/*
 * Runs DictationService against a local server that answers the model list and the transcription
 * path with whatever a test hands over. openService starts the server, hooks the service to it and
 * gathers its log entries, and speech is the request that tests alter by spreading over it. The
 * tests follow one recording to its text, then the failure codes, then the rule of one recording
 * at a time.
 */
import type { DictationFailureCode, DictationTranscribeInput } from '@loomdesk/ipc/areas/dictation'
import { DICTATION_MAX_BYTES } from '@loomdesk/ipc/constants/dictation'
import { expect, test, vi } from 'vitest'
import { serve } from '../../../test/support/providerService.ts'
import { DictationService } from './dictationService.ts'

const KEY = 'sk-of-the-provider'
/**
 * Order matters: the first id does not listen, the second matches the listening pattern but also
 * the excluded "diarize", so the third is the one to expect.
 */
const MODELS = { data: [{ id: 'pretend-chat' }, { id: 'hear-transcribe-diarize' }, { id: 'whisper-small' }] }
const speech: DictationTranscribeInput = {
  providerId: 'home',
  requestId: crypto.randomUUID(),
  audioBase64: 'AAAA',
  mimeType: 'audio/webm',
  language: 'es',
}

async function openService(answer: unknown, models: unknown = MODELS) {
  const server = await serve({ '/v1/models': models, '/v1/audio/transcriptions': answer })
  const logged: unknown[] = []
  const service = new DictationService({
    provider: (id) => {
      // The service has to strip the slash at the end, or the requested paths would hold two in a
      // row.
      if (id === 'home') return { type: 'openai-compatible', baseUrl: `${server.url}/`, headers: { 'x-team': 'blue' } }
      return id === 'other' ? { type: 'anthropic' } : undefined
    },
    apiKey: () => KEY,
    log: { warn: (...entry: unknown[]) => void logged.push(entry) },
  })
  return { service, server, logged }
}

test('speech is written down by the first model that listens, which is looked for once', async () => {
  const { service, server } = await openService({ text: ' Añade una prueba. ' })
  expect(await service.status('home')).toEqual({ ok: true, model: 'whisper-small' })
  expect(await service.transcribe(speech)).toEqual({ ok: true, text: 'Añade una prueba.' })
  // Two requests and not three: transcribe reuses the model that status has stored for this
  // address.
  expect(server.requests.map(({ path }) => path)).toEqual(['/v1/models', '/v1/audio/transcriptions'])
  const { headers, body } = server.requests[1]!
  expect(headers).toMatchObject({ authorization: `Bearer ${KEY}`, 'x-team': 'blue' })
  expect(body).toMatch(/name="model"\s+whisper-small/)
  expect(body).toMatch(/name="language"\s+es/)
  expect(body).toContain('filename="speech.webm"')
})

// Each row holds the code, the server's answer to the recording and changes to the request. Status
// 500 stands here twice: with WebM it counts as unreadable audio, with WAV as a fault of the
// service. Rows with a wrong provider fail before anything is sent.
test.each<[DictationFailureCode, unknown, Partial<DictationTranscribeInput>?]>([
  ['provider-required', {}, { providerId: 'gone' }],
  ['unsupported-provider', {}, { providerId: 'other' }],
  ['unsupported-provider', 404],
  ['audio-invalid', 415],
  ['audio-invalid', 500],
  ['service-error', 500, { mimeType: 'audio/wav' }],
  ['audio-invalid', { error: 'failed to read audio data' }],
  ['audio-too-large', {}, { audioBase64: 'A'.repeat(4 * Math.ceil(DICTATION_MAX_BYTES / 3)) }],
  ['credentials-invalid', 401],
  ['rate-limit', 429],
  ['empty-transcript', { text: ' ' }],
])('it says "%s" when the provider answers %j', async (code, answer, input) => {
  const { service, logged } = await openService(answer)
  expect(await service.transcribe({ ...speech, ...input })).toEqual({ ok: false, code })
  expect(JSON.stringify(logged)).not.toContain(KEY)
})

test('one recording is written down at a time, until it is cancelled', async () => {
  const { service, server } = await openService(() => new Promise(() => {}))
  const first = service.transcribe(speech)
  // The model list is the first request and the recording the second, so from here on the first
  // call hangs at the transcription.
  await vi.waitUntil(() => server.requests.length === 2, 60_000)
  const requestId = crypto.randomUUID()
  expect(await service.transcribe({ ...speech, requestId })).toEqual({ ok: false, code: 'busy' })
  // An id that is not the running one stops nothing, so the first recording goes on.
  expect(service.cancel(requestId)).toBe(false)
  expect(service.cancel(speech.requestId)).toBe(true)
  expect(await first).toEqual({ ok: false, code: 'cancelled' })
})
