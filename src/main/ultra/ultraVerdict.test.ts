/*
 * Pins the path from an agent's reply to a verdict. The JSON object is cut from the end of a
 * reply, then phase, status and texts are judged together, and the last test runs both steps
 * through readUltraVerdict, which adds the phase itself.
 */
import { expect, test } from 'vitest'
import { extractUltraVerdictJson, isDispatchResult, readUltraVerdict } from './ultraVerdict.ts'

/**
 * Braces in strings and nested objects mislead a search from the end. The last { begins {"b":1}}},
 * which does not parse because of its surplus braces, so the search has to go on to the outermost
 * object.
 */
const verdict = {
  status: 'approved',
  summary: 'Fine: "}" closes',
  evidence: ['a.ts:3 }', '{'],
  details: { a: { b: 1 } },
}
const json = JSON.stringify(verdict)

test.each([
  ['alone', json],
  ['in a block behind prose and another block', `See \`\`\`ts\nlet a = {}\n\`\`\`\nDone.\n\`\`\`json\n${json}\n\`\`\``],
  ['behind prose with braces and quotes', `I "replaced {a} and "{b".\n${JSON.stringify(verdict, null, 2)}\n`],
  ['behind a lone brace', `I replaced \`{\` by \`(\`. ${json}`],
])('A verdict is found %s', (_place, reply) => {
  expect(extractUltraVerdictJson(reply)).toEqual(verdict)
})

// The 200 dots fill the quoted end exactly, so nothing of the verdict before them shows in the
// message.
test.each([
  ['prose', `It is ${json}, I think${'.'.repeat(200)}`, `no JSON verdict at the end of its reply: ${'.'.repeat(200)}`],
  ['half an object', '"summary": "a" }', 'no complete JSON verdict at the end of its reply: "summary": "a" }'],
])('A reply that ends with %s has no verdict', (_end, reply, message) => {
  expect(() => extractUltraVerdictJson(reply)).toThrow(new Error(`Ultra agent returned ${message}`))
})

// A text of blanks alone counts as missing.
test.each([
  [true, { phase: 'implementation', status: 'ready_for_review', summary: 'a' }],
  [true, { phase: 'review', status: 'approved', summary: 'a' }],
  [false, { phase: 'review', status: 'ready_for_review', summary: 'a' }],
  [false, { phase: 'implementation', status: 'approved', summary: 'a' }],
  [false, { phase: 'review', status: 'approved', summary: ' ' }],
  [false, { phase: 'review', status: 'changes_requested', summary: 'a' }],
  [false, { phase: 'implementation', status: 'blocked', summary: 'a', reason: ' ' }],
  [true, { phase: 'review', status: 'blocked', summary: 'a', reason: 'b' }],
])('It is %s that this is a verdict: %j', (isVerdict, value) => {
  expect(isDispatchResult(value)).toBe(isVerdict)
})

test('A reason stands for a missing summary, and nothing else does', () => {
  const asked = { status: 'changes_requested', reason: 'The total is wrong.' }
  expect(readUltraVerdict(JSON.stringify(asked), 'review')).toMatchObject({ ...asked, summary: asked.reason })
  expect(() => readUltraVerdict('{"status":"approved"}', 'review')).toThrow('without a valid verdict')
})
