/*
 * Covers what people paste after a sign-in, and the race between that and the browser's own
 * return.
 */
import { expect, test } from 'vitest'
import { parseAuthorizationInput, resolveAuthorizationCodeInput } from './authorizationInput.ts'

// An address without a query gives nothing, not a code made of the address. Of "c#s#else" the
// third piece is dropped, and an empty code before "#" is left out.
test.each([
  [' http://localhost/back?code=c&state=s&provider=p ', { code: 'c', state: 's', provider: 'p' }],
  ['http://localhost/back', {}],
  ['code=c&state=s', { code: 'c', state: 's' }],
  ['c#s#else', { code: 'c', state: 's' }],
  ['#s', { state: 's' }],
  [' c ', { code: 'c' }],
  [' ', {}],
])('people may paste "%s"', (text, expected) => {
  expect(parseAuthorizationInput(text, { includeProvider: true, allowHashCodeState: true })).toEqual(expected)
})

/** A person types while the browser may come back at any moment. */
function begin(onManualCodeInput: () => Promise<string>) {
  const callback = Promise.withResolvers<{ code: string } | undefined>()
  const answer = resolveAuthorizationCodeInput({
    waitForCallback: () => callback.promise,
    // A promise settles once, so cancelling after the browser's answer changes nothing.
    cancelWait: () => callback.resolve(undefined),
    onManualCodeInput,
  })
  return { answer, comeBack: callback.resolve }
}

test('the first answer counts, from the browser or from the person', async () => {
  // Still open during the first case, which would hang if the browser's answer had to wait for it.
  const typing = Promise.withResolvers<string>()
  const browser = begin(() => typing.promise)
  browser.comeBack({ code: 'from-browser' })
  expect(await browser.answer).toEqual({ code: 'from-browser' })

  // The browser never returns here; the typed code itself ends the wait.
  expect(await begin(async () => 'typed').answer).toEqual({ code: 'typed' })

  const late = begin(() => typing.promise)
  late.comeBack(undefined)
  typing.resolve('code=late')
  expect(await late.answer).toEqual({ code: 'late' })

  const closed = begin(() => Promise.reject(new Error('The window was closed.')))
  await expect(closed.answer).rejects.toThrow('The window was closed.')
})
