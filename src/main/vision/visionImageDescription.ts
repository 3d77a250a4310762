import { type MessageBuilderContribution, rewriteImages, type SessionExtension } from '@loomdesk/engine-agents'
import type { ImageBlock, ProviderMessage } from '@loomdesk/engine-shared'

/** The engine knows it by this name. */
const VISION_IMAGE_DESCRIPTION = 'vision-image-description'

const PICTURES_AT_ONCE = 4

type Reader = Parameters<MessageBuilderContribution['build']>[1]['model']

interface Needs {
  /** Whether the model gets descriptions in place of pictures. */
  needsWords(model: Reader): boolean
  /** The text that stands in the place of a picture. */
  describe(sessionId: string, picture: ImageBlock, signal?: AbortSignal): Promise<string>
}

/** Lets a model that takes no pictures read what they show. The conversation keeps them for the next model. */
export function createVisionImageDescription({ needsWords, describe }: Needs): SessionExtension {
  return {
    name: VISION_IMAGE_DESCRIPTION,
    setup(api, { session }) {
      const sessionId = session?.sessionId ?? ''
      /** What has not changed stays the same object, by which the engine knows it again. */
      const written = new WeakMap<ProviderMessage, ProviderMessage>()

      async function write(message: ProviderMessage, signal?: AbortSignal): Promise<void> {
        const pictures = listPictures(message)
        const texts = await Promise.all(pictures.map((picture) => describe(sessionId, picture, signal)))
        const textOf = new Map<unknown, string>(pictures.map((picture, index) => [picture, texts[index]!]))
        const [changed = message] = rewriteImages([message], (picture) => textOf.get(picture) ?? picture)
        written.set(message, changed)
      }
      api.registerMessageBuilder({
        name: VISION_IMAGE_DESCRIPTION,
        async build(messages, { model, signal }) {
          if (!needsWords(model)) return messages
          const unwritten = messages.filter((message) => !written.has(message)).values()
          const writeNext = async () => {
            // oxlint-disable-next-line no-await-in-loop -- several of these loops share the list
            for (const message of unwritten) await write(message, signal)
          }
          await Promise.all(Array.from({ length: PICTURES_AT_ONCE }, writeNext))
          return messages.map((message) => written.get(message) ?? message)
        },
      })
    },
  }
}

function listPictures(message: ProviderMessage): ImageBlock[] {
  const pictures: ImageBlock[] = []
  rewriteImages([message], (picture) => {
    pictures.push(picture as ImageBlock)
    return picture
  })
  return pictures
}
