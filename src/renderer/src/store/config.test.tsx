/*
 * Draws one setting twice and follows it through the first read, an edit and a failed write, which
 * shows that both inputs share one value.
 */
import { render, screen, waitFor } from '@testing-library/react'
import { userEvent } from '@testing-library/user-event'
import { expect, test } from 'vitest'
import { bridge } from '../../../../test/support/bridge.ts'
import { toastStore } from './toasts.ts'
import { useConfigValue } from './index.ts'

function ServiceAddress() {
  const [value, setValue] = useConfigValue('auth.baseUrl', 'fallback')
  return <input aria-label="name" value={value} onChange={(event) => setValue(event.target.value)} />
}

const shownNames = () => screen.getAllByLabelText<HTMLInputElement>('name').map(({ value }) => value)

test('two views of one setting show the same, and both go back when it cannot be kept', async () => {
  bridge.answer({
    'config:get': 'stored',
    'config:set': () => {
      throw new Error('disk full')
    },
  })
  render(
    <>
      <ServiceAddress />
      <ServiceAddress />
    </>,
  )
  // The first drawing comes before the answer to `config:get`, so both show the placeholder.
  expect(shownNames()).toEqual(['fallback', 'fallback'])
  await waitFor(() => expect(shownNames()).toEqual(['stored', 'stored']))

  await userEvent.type(screen.getAllByLabelText('name')[0]!, '!')
  // The stored value is put back before the failure is reported, so the toast marks the point from
  // which both inputs can be checked.
  await waitFor(() => expect(toastStore.getState()[0]?.description).toContain('auth.baseUrl'))
  expect(shownNames()).toEqual(['stored', 'stored'])
})
