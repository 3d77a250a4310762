/*
 * Checks how typed addresses are completed, how picked elements and marked pages get into the
 * draft message, and when a stroke counts. The draft tests go through the real draft store, with a
 * canned answer in place of the main process.
 */
import { beforeEach, expect, test } from 'vitest'
import { bridge } from '../../../../../test/support/bridge.ts'
import { MAX_IMAGE_BASE64_BYTES, MAX_TOTAL_MEDIA_BYTES } from '../attachments/mediaLimits.ts'
import { clearSessionDraft, readDraft, updateDraft } from '../sessions/sessionDrafts.ts'
import { addElement, sendMark } from './addToDraft.ts'
import { extendStroke, isVisible, thicknessFor, type Stroke } from './strokes.ts'
import { readTypedAddress } from './typedAddress.ts'

// Local and private hosts get http, other hosts https, and an address with a scheme stays as it
// is. File paths are encoded, so a percent sign becomes %25. Two rows guard against near misses:
// `localhost.example.com` is not local, and the colon in `example.com:8080` does not end a scheme.
test.each([
  [' example.com/a b ', 'https://example.com/a b'],
  ['localhost:3000/x', 'http://localhost:3000/x'],
  ['127.0.0.1', 'http://127.0.0.1'],
  ['[::1]:80', 'http://[::1]:80'],
  ['shop.localhost', 'http://shop.localhost'],
  ['192.168.0.7:3000/x', 'http://192.168.0.7:3000/x'],
  ['/home/ana/my site/50%.html', 'file:///home/ana/my%20site/50%25.html'],
  [String.raw`C:\site\index.html`, 'file:///C:/site/index.html'],
  ['localhost.example.com', 'https://localhost.example.com'],
  ['example.com:8080', 'https://example.com:8080'],
  ['http://example.com', 'http://example.com'],
  ['about:blank', 'about:blank'],
])('"%s" leads to %s', (typed, address) => {
  expect(readTypedAddress(typed)).toBe(address)
})

const sessionId = 'chat'
const prefix = 'data:image/png;base64,'
// The tests share one session id, so a draft left by one would show up in the next.
beforeEach(() => {
  clearSessionDraft(sessionId)
  bridge.answer({ 'browser:saveAnnotation': { path: '/shop/a.png' } })
})

test('what people point at and mark stands in their message', async () => {
  addElement(sessionId, { description: 'button#send', ref: 'pick_4' })
  await sendMark(sessionId, 'AAAA', 'https://example.com/')
  const { text, images } = readDraft(sessionId)
  // The labels are translated, so the pattern leaves their words open and pins the order, the line
  // break and the references.
  expect(text).toMatch(/^\[.*: button#send — pick_4\]\n\[.* \(https:\/\/example\.com\/\)\]: \/shop\/a\.png$/)
  expect(images).toEqual([`${prefix}AAAA`])
})

// In the first row the whole data URL is one character over the limit for an image. In the second,
// the picture's base64 and the earlier images fill the total exactly, and the 22 characters of the
// prefix push it over.
test.each([
  ['of its own size', MAX_IMAGE_BASE64_BYTES - prefix.length + 1, 0],
  ['of the pictures before it', 2 * 1024 ** 2, MAX_TOTAL_MEDIA_BYTES - 2 * 1024 ** 2],
])('a marked page that is too large because %s goes along as its path', async (_, length, used) => {
  const before = used > 0 ? ['x'.repeat(used)] : []
  updateDraft(sessionId, { images: before })
  await sendMark(sessionId, 'A'.repeat(length), undefined)
  expect(readDraft(sessionId)).toMatchObject({ text: '/shop/a.png', images: before })
})

test('a mark is as thick as the picture needs, and a click without dragging is none', () => {
  expect([800, 1280, 2560].map(thicknessFor)).toEqual([3, 3, 6])
  const stroke: Stroke = { tool: 'arrow', colour: '#ef4444', thickness: 3, points: [{ x: 0, y: 0 }] }
  // An arrow keeps its start and its latest end, so the point at 50 is replaced. What counts is
  // where the pointer is now: 2 away is no mark, 3 away is one.
  const [short, long] = [2, 3].map((x) => extendStroke(extendStroke(stroke, { x: 50, y: 0 }), { x, y: 0 }))
  expect([isVisible(short!), isVisible(long!), long!.points.length]).toEqual([false, true, 2])
  // A free stroke keeps each point instead: the first and two more make three.
  expect(extendStroke(extendStroke({ ...stroke, tool: 'free' }, { x: 1, y: 0 }), { x: 2, y: 0 }).points).toHaveLength(3)
})
