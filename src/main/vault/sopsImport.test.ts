import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { createMemorySecretStore } from '../secrets/index.ts'
import { RECOVERY_KEY, SAMPLE } from './sampleVault.fixture.ts'
import { SecretUsage } from './secretUsage.ts'
import { SopsImport, splitSections } from './sopsImport.ts'
import { VaultStore } from './vaultStore.ts'

let folder: string
let vault: VaultStore
let sops: SopsImport
let time: number

// The program itself is a script that opens its input by the name that it is given, and turns the letters around.
beforeEach(async () => {
  const root = useFolder()
  const programs = join(root, 'bin')
  folder = join(root, 'notes')
  for (const path of [programs, folder]) mkdirSync(path)
  // The empty loop leaves `file` at the last argument, so whatever options come before it do not
  // matter.
  writeFileSync(join(programs, 'sops'), '#!/bin/sh\nfor file; do :; done\ntr "a-zA-Z" "n-za-mN-ZA-M" < "$file"\n')
  chmodSync(join(programs, 'sops'), 0o755)
  vi.stubEnv('PATH', `${programs}:${process.env.PATH}`)
  time = 0
  const log = { debug() {}, info() {}, warn() {}, error() {}, isLevelEnabled: () => true }
  const needs = { dataDir: root, log, now: () => time }
  vault = new VaultStore({ ...needs, secrets: createMemorySecretStore(), usage: new SecretUsage(needs) })
  vault.selectAccount('ada')
  await vault.applyRemote(SAMPLE, null)
  await vault.unlock({ password: RECOVERY_KEY, recovery: true })
  sops = new SopsImport({ vault, now: () => time })
  return () => vi.unstubAllEnvs()
})

/**
 * Moving 13 places in an alphabet of 26 is its own inverse, which is why the script's `tr` undoes
 * it. For 'M' (77): (77 - 65 + 13) % 26 + 65 = 90, which is 'Z'.
 */
const encrypt = (text: string) =>
  text.replaceAll(/[a-z]/gi, (letter) => {
    const base = letter < 'a' ? 65 : 97
    return String.fromCharCode(((letter.charCodeAt(0) - base + 13) % 26) + base)
  })

test.skipIf(process.platform === 'win32')('encrypted notes become secrets that no agent may use yet', async () => {
  mkdirSync(join(folder, '.git'))
  // Were `.git` searched, its heading would show up as a third section and fail the match below.
  writeFileSync(join(folder, '.git', 'old.enc.md'), encrypt('## Old\n'))
  symlinkSync('/', join(folder, 'elsewhere'))
  writeFileSync(join(folder, 'mail.enc.md'), encrypt('# Notes\n## Mail\npassword: hunter2\n### Server ##\nroot\n'))
  const { id, sections } = await sops.prepare(folder)
  expect(sections).toMatchObject([
    { name: 'Mail', file: 'mail.enc.md' },
    { name: 'Server', file: 'mail.enc.md' },
  ])
  // The preview names the sections but must not carry their values.
  expect(JSON.stringify(sections)).not.toContain('hunter2')
  expect(await sops.import(id, [sections[0]!.id])).toBe(1)
  const [entry] = vault.list('sops')
  expect(entry).toMatchObject({ name: 'Mail', tags: ['imported', 'sops'], agentAllowed: false })
  expect(vault.reveal(entry!.id)).toBe('## Mail\npassword: hunter2')
  // The first import used the preview up, so the same id no longer works.
  await expect(sops.import(id, [sections[0]!.id])).rejects.toThrow('Import preview expired')

  const later = await sops.prepare(folder)
  // Exactly the moment of expiry, which already counts as expired. The real timer has not rung, so
  // this tests the comparison with the clock.
  time = 5 * 60 * 1000
  await expect(sops.import(later.id, [])).rejects.toThrow('Import preview expired')
  // Prepared at the new time, so it would last until minute ten. It is the lock that ends it.
  const locked = await sops.prepare(folder)
  vault.lock()
  await expect(sops.import(locked.id, [])).rejects.toThrow('Import preview expired')
  await expect(sops.prepare(folder)).rejects.toThrow('Vault is locked')
})

test('what cannot be decrypted or is no folder is refused without a word of its contents', async () => {
  writeFileSync(join(folder, 'mail.enc.md'), 'x')
  vi.stubEnv('PATH', '/nowhere')
  await expect(sops.prepare(folder)).rejects.toThrow('Unable to decrypt SOPS files')
  // The first path is relative, the second is absolute but a file.
  for (const path of ['notes', join(folder, 'mail.enc.md')]) {
    await expect(sops.prepare(path)).rejects.toThrow('Use an absolute directory path')
  }
})

test('headings in code belong to the section around them', () => {
  // The run of three backticks is too short to close the fence of four, so both `## no` lines stay
  // code. The text before the first heading and the ORIGEN line are dropped, and the fourth-level
  // heading stays in A.
  const text = 'before\n## A #\n````\n## no\n```\n## no\n````\n<!-- ORIGEN: x -->\n#### deep\n\n### B\n'
  expect(splitSections(text, 'f').map(({ name, value }) => [name, value])).toEqual([
    ['A', '## A #\n````\n## no\n```\n## no\n````\n#### deep'],
    ['B', '### B'],
  ])
  expect(() => splitSections('# only a title', 'f')).toThrow('no supported Markdown sections')
  expect(() => splitSections(`## ${'x'.repeat(201)}`, 'f')).toThrow('exceeds the supported size')
})
