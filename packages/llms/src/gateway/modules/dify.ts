import type { LanguageModelV3 } from '@ai-sdk/provider'
import { IMAGE_OMITTED_PLACEHOLDER, isRecord, parseJson } from '@loomdesk/engine-shared'
import type { DifyProvider } from 'dify-ai-provider'
import { type ProviderModuleFactory, resolveApiKey } from './providerModule.ts'

/** Dify counts its users by such a name, and gives a file only to the one who has sent it. */
const USER = 'loomdesk'

/** Its "models" are applications that people have built there, each with a key of its own. */
export const createDifyProvider: ProviderModuleFactory = async (settings) => {
  const { createDifyProvider: createKit } = await import('dify-ai-provider')
  const { baseUrl: baseURL = 'https://api.dify.ai/v1', headers, options } = settings
  const apiKey = resolveApiKey(settings) ?? ''
  return {
    model(modelId, hooks) {
      const send = hooks?.fetch ?? settings.fetch ?? fetch
      const model = createKit({ baseURL, headers, logger: false, ...options })(modelId, { apiKey })
      const answer = model.doStream.bind(model)
      // By itself, the kit sends files past the `fetch` that every request has to take.
      model.doStream = async (call) => {
        const upload = (file: FilePart) =>
          uploadFile(file, (body) =>
            send(`${baseURL}/files/upload`, {
              method: 'POST',
              headers: { ...headers, authorization: `Bearer ${apiKey}` },
              body,
              signal: call.abortSignal,
            }),
          )
        const { prompt, files } = await takeFilesOut(call.prompt, upload)
        useFetch(model, (input, init) => send(input, files.length > 0 ? withFiles(init, files) : init))
        return answer({ ...call, prompt, headers: { ...call.headers, 'user-id': USER } })
      }
      // This model implements version 2 of the interface, which the library converts.
      return model as unknown as LanguageModelV3
    },
  }
}

/** The kit drops the `fetch` among its settings, but its models look for one here. */
function useFetch(model: object, send: typeof fetch): void {
  const { config } = model as { config: { fetch?: typeof fetch } }
  config.fetch = send
}

type Prompt = Parameters<ReturnType<DifyProvider>['doStream']>[0]['prompt']
type UserPart = Extract<Prompt[number], { role: 'user' }>['content'][number]
type FilePart = Extract<UserPart, { type: 'file' }>
type SentFile = { type: 'image' | 'document'; transfer_method: 'local_file'; upload_file_id: string }

/** Sends the files of a conversation ahead, and lists them in its order. */
async function takeFilesOut(
  prompt: Prompt,
  upload: (file: FilePart) => Promise<SentFile | undefined>,
): Promise<{ prompt: Prompt; files: SentFile[] }> {
  const messages = prompt.map(async (message) => {
    if (message.role !== 'user') return { message, files: [] }
    const uploads = message.content.map(async (part) => (part.type === 'file' ? upload(part) : undefined))
    const files = await Promise.all(uploads)
    const content = message.content.flatMap((part, index) => {
      if (part.type !== 'file') return [part]
      return files[index] ? [] : [{ type: 'text' as const, text: IMAGE_OMITTED_PLACEHOLDER }]
    })
    return { message: { ...message, content }, files: files.filter((file) => file !== undefined) }
  })
  const sent = await Promise.all(messages)
  return { prompt: sent.map(({ message }) => message), files: sent.flatMap(({ files }) => files) }
}

/** Nothing for a file that the application does not take. */
async function uploadFile(
  { data, mediaType, filename }: FilePart,
  send: (body: FormData) => Promise<Response>,
): Promise<SentFile | undefined> {
  if (data instanceof URL) return undefined
  const bytes = typeof data === 'string' ? Buffer.from(data, 'base64') : Buffer.from(data)
  const [kind, subtype = 'bin'] = mediaType.split('/')
  const form = new FormData()
  form.append('file', new Blob([bytes], { type: mediaType }), filename ?? `file.${subtype}`)
  form.append('user', USER)
  const response = await send(form)
  const answer = parseJson(await response.text())
  if (!response.ok || !isRecord(answer) || typeof answer.id !== 'string') return undefined
  return { type: kind === 'image' ? 'image' : 'document', transfer_method: 'local_file', upload_file_id: answer.id }
}

function withFiles(init: RequestInit | undefined, files: readonly SentFile[]): RequestInit {
  const body = typeof init?.body === 'string' ? parseJson(init.body) : undefined
  return { ...init, body: JSON.stringify({ ...(isRecord(body) && body), files }) }
}
