/*
 * Declares the requests that turn recorded speech into text, and the setting that holds the chosen
 * provider. A transcription carries the provider, the whole recording as base64 and a `requestId`
 * that the caller supplies, by which a cancel can name it. Status and transcription answer with a
 * success or a `DictationFailure`.
 */
import { z } from 'zod'
import { DICTATION_MAX_BYTES } from '../constants/dictation.ts'
import { channel, LOCAL, type ChannelArea } from '../contract.ts'
import { setting, type SettingValues } from '../setting.ts'

/** Why nothing was written down. */
export type DictationFailureCode =
  | 'provider-required'
  | 'unsupported-provider'
  | 'credentials-missing'
  | 'endpoint-invalid'
  | 'audio-invalid'
  | 'audio-too-large'
  | 'busy'
  | 'cancelled'
  | 'timeout'
  | 'service-error'
  | 'empty-transcript'
  | 'credentials-invalid'
  | 'rate-limit'
  // While the window records.
  | 'capture-failed'
  | 'permission-denied'
  | 'unsupported'

/**
 * The literal `ok: false` lets a caller tell it from a success, and only then read `code`.
 */
export interface DictationFailure {
  ok: false
  code: DictationFailureCode
}

export const DictationStatusInput = z.strictObject({ providerId: z.string().min(1) })
export const DictationCancelInput = z.strictObject({ requestId: z.uuid() })
/**
 * Base64 takes 4 characters for each 3 bytes begun, so 5 bytes need 4 * ceil(5 / 3) = 8. The limit
 * in bytes thus holds for the text, before decoding. The pattern admits neither line breaks nor a
 * `data:` prefix.
 */
export const DictationTranscribeInput = DictationStatusInput.extend({
  requestId: z.uuid(),
  audioBase64: z
    .string()
    .min(4)
    .max(4 * Math.ceil(DICTATION_MAX_BYTES / 3))
    .regex(/^[A-Za-z\d+/]+={0,2}$/),
  mimeType: z.enum(['audio/webm', 'audio/wav']),
  language: z.enum(['en', 'es']),
})
export type DictationTranscribeInput = z.infer<typeof DictationTranscribeInput>

/** Writes down what people say into the composer. */
export const dictationProvider = setting('dictation.providerId', {
  schema: z.string().min(1).nullable(),
  default: null,
})

const speaking = { permission: LOCAL, remote: 'artifacts:upload' } as const

export const dictationChannels = {
  /** Which model of the provider writes speech down. */
  'dictation:status': channel(speaking, DictationStatusInput).answers<{ ok: true; model: string } | DictationFailure>(),
  'dictation:transcribe': channel(speaking, DictationTranscribeInput).answers<
    { ok: true; text: string } | DictationFailure
  >(),
  'dictation:cancel': channel(speaking, DictationCancelInput).answers<{ cancelled: boolean }>(),
} satisfies ChannelArea<'dictation'>

declare module '../contract.ts' {
  interface ChannelContracts extends Contracts<typeof dictationChannels> {}
  interface Settings extends SettingValues<typeof dictationProvider> {}
}
