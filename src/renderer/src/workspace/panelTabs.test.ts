/*
 * Checks the order of the translated tab labels; the tabs come from the contributions that the
 * side-effect import brings in.
 */
import { expect, test } from 'vitest'
import '../contributions/all.ts'
import { i18n } from '../i18n/index.ts'
import { listTabs } from './panelTabs.ts'

test('the tabs beside the conversation have their places, whichever of them are there', () => {
  const names = listTabs().map(({ label }) => i18n.t(label))
  expect(names).toEqual(['Plan', 'Browser', 'Code', 'Terminal', 'Agents', 'Background jobs', 'Artifacts', 'Documents'])
})
