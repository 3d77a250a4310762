/*
 * Takes the vault through two restarts with a clipboard held in a variable, and checks what a
 * restart leaves: the entry is listed, its value waits for the password, and the copied value is
 * gone.
 */
import { expect, test } from 'vitest'
import { openAgentWorld } from '../../../test/support/agentWorld.ts'

test('after a restart the vault is open, but secrets go only to its owner, and none stays on the clipboard', async () => {
  let copied = ''
  const clipboard = { read: async () => copied, write: async (text: string) => void (copied = text) }
  const { invoke, restart } = await openAgentWorld({}, { clipboard })
  const proof = { password: 'correct horse', recovery: false }
  await invoke('vault:create', { password: proof.password })
  const entry = { name: 'Mail', value: 'hunter22', environments: [], tags: [], agentAllowed: false }
  const { id } = await invoke('vault:upsert', entry)
  expect(await invoke('vault:copy', { id })).toEqual({ clearsInSeconds: 30 })
  expect(copied).toBe('hunter22')

  await restart(() => expect(copied).toBe(' '))
  expect(await invoke('vault:list', {})).toMatchObject([{ name: 'Mail' }])
  // forOwner answers identityNeeded only where canAskForIdentity is false; elsewhere it waits for
  // confirmIdentity instead.
  if (process.platform === 'darwin') return
  expect(await invoke('vault:reveal', { id })).toEqual({ identityNeeded: true })
  expect(await invoke('vault:copy', { id })).toEqual({ identityNeeded: true })
  await expect(invoke('vault:identify', { ...proof, password: 'wrong' })).rejects.toThrow('invalid key')
  await invoke('vault:identify', proof)
  expect(await invoke('vault:reveal', { id })).toEqual({ value: 'hunter22' })

  await invoke('vault:copy', { id })
  // A text copied after the secret has to outlive the flush, which may clear only what the vault
  // itself put there.
  copied = 'a shopping list'
  await restart(() => expect(copied).toBe('a shopping list'))
})
