/*
 * Checks that fetchJson gives up on a body that keeps coming, and cancels its stream.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { fetchJson } from './fetchJson.ts'

test('An answer without an end is not read to its end', async () => {
  const megabyte = new Uint8Array(1024 * 1024)
  const cancel = vi.fn<() => void>()
  // Each pull adds one megabyte, so the 51st chunk crosses the limit.
  const endless = new ReadableStream({ pull: (stream) => stream.enqueue(megabyte), cancel })
  vi.stubGlobal('fetch', async () => new Response(endless))
  onTestFinished(() => void vi.unstubAllGlobals())
  await expect(fetchJson('http://127.0.0.1/models')).rejects.toThrow('more than')
  expect(cancel).toHaveBeenCalledOnce()
})
