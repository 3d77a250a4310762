/** Far more than a model says at once, also with the pictures and the encrypted thoughts that some events repeat. */
const MAX_EVENT_BYTES = 16 * 1024 * 1024

const LINE_FEED = 10
const CARRIAGE_RETURN = 13

/**
 * Ends an answer that sends too much without a blank line, which is what ends an event. Whoever reads events keeps each
 * one in memory until then, and says only that the connection broke: `onExceeded` learns more.
 */
export function limitEventSize(response: Response, onExceeded: (error: Error) => void): Response {
  if (!response.body) return response
  let size = 0
  let previous = 0
  const limit = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      for (const byte of chunk) {
        if (byte === CARRIAGE_RETURN) continue
        size = byte === LINE_FEED && previous === LINE_FEED ? 0 : size + 1
        previous = byte
      }
      if (size <= MAX_EVENT_BYTES) {
        controller.enqueue(chunk)
        return
      }
      const error = new Error('The provider sent a single event of more than 16 MB.')
      onExceeded(error)
      throw error
    },
  })
  const { status, statusText, headers } = response
  return new Response(response.body.pipeThrough(limit), { status, statusText, headers })
}
