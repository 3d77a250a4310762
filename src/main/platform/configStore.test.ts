/*
 * Exercises the settings store on real files, with a folder of its own for each test and often a
 * second store on the same file in the place of another process. The tests follow a value from the
 * file through schema, policy and default to the caller, and a change back to the file and on to
 * the listeners. What a store has read before matters, as it decides what holds once the file is
 * damaged.
 */
import { readdirSync, readFileSync, renameSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setting } from '@loomdesk/ipc'
import { maxEffort } from '@loomdesk/ipc/areas/organizationPolicy'
import { language, safeMode, uiZoom } from '@loomdesk/ipc/areas/system'
import { beforeEach, expect, test, vi } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { z } from 'zod'
import { ConfigStore } from './configStore.ts'

const rules = setting('rules', { schema: z.array(z.string()), default: [] })

let folder: string
let file: string
let config: ConfigStore

beforeEach(() => {
  folder = useFolder()
  file = join(folder, 'config.json')
  config = new ConfigStore(file)
})

const stored = () => JSON.parse(readFileSync(file, 'utf8')) as Record<string, unknown>

test('a setting holds its default, then what was chosen, and unknown settings stay in the file', async () => {
  writeFileSync(file, '{"fromAnotherBuild":[1]}')
  expect(config.get(rules)).toEqual([])
  await config.set(rules, ['rm'])
  expect(config.get(rules)).toEqual(['rm'])
  expect(stored()).toEqual({ __loomdeskConfigVersion: 2, fromAnotherBuild: [1], rules: ['rm'] })
  await config.set(rules, undefined)
  expect(config.get(rules)).toEqual([])
})

test('what the schema refuses is not stored, and what somebody has typed counts as far as it can', async () => {
  // The file gets what the schema makes of the value, not what was passed: 1.234 is stored as
  // 1.23.
  await config.set(uiZoom, 1.234)
  await expect(config.set(uiZoom, 99)).rejects.toThrow('expected a number between 0.75 and 1.5')
  await expect(config.set(rules, 'rm' as never)).rejects.toThrow('The setting "rules" cannot have this value.')
  expect(stored()).toEqual({ __loomdeskConfigVersion: 2, 'ui.zoom': 1.23 })

  writeFileSync(file, '{"ui.zoom":99,"support.safeMode":{"enabled":"yes","isolated":[]}}')
  // Reading is milder than writing: 99 was refused above, but here it counts as 1.5, the upper
  // limit. The file keeps its 99, as a read does not write.
  expect(config.get(uiZoom)).toBe(1.5)
  // A setting that must be valid throws rather than fall back to its default, until a good value
  // is stored.
  expect(() => config.get(safeMode)).toThrow('support.safeMode must declare enabled and isolated')
  await config.set(safeMode, { enabled: false, isolated: [] })
  expect(config.get(safeMode)).toEqual({ enabled: false, isolated: [] })
  expect(stored()).toMatchObject({ 'ui.zoom': 99 })
})

test('changes made at the same time by several processes are all kept', async () => {
  const others = Array.from({ length: 10 }, (_, index) => [new ConfigStore(file), `rule ${index}`] as const)
  // Each change starts from what the file holds once its turn has come. If it started from an
  // earlier read, ten stores would overwrite each other's rules.
  await Promise.all(others.map(([other, rule]) => other.change(rules, (current) => [...current, rule])))
  expect(config.get(rules)).toHaveLength(10)
})

test('a change that fails leaves everything as it was', async () => {
  await config.set(language, 'es')
  // The error comes up inside the mutation, before anything is written.
  const failing = config.change(language, () => {
    throw new Error('no')
  })
  await expect(failing).rejects.toThrow('no')
  expect(config.get(language)).toBe('es')
})

test('a file replaced by another process is seen at once, even with the same size and time', () => {
  writeFileSync(file, '{"language":"es"}')
  expect(config.get(language)).toBe('es')

  const { atime, mtime } = statSync(file)
  // `es` and `en` give both files the same length, so the size cannot tell them apart.
  writeFileSync(`${file}.new`, '{"language":"en"}')
  utimesSync(`${file}.new`, atime, mtime)
  // A `Date` has whole milliseconds, so setting the times can drop a fraction. Both files get them
  // in the same way, or the times would differ.
  utimesSync(file, atime, mtime)
  // This read renews the cached copy with the new time, which leaves only the inode to differ
  // after the rename.
  expect(config.get(language)).toBe('es')
  renameSync(`${file}.new`, file)
  expect(config.get(language)).toBe('en')
})

test('whoever changes a setting, those who follow it hear of it once', async () => {
  const heard: (readonly string[])[] = []
  const leave = config.onChange((keys) => void heard.push(keys))
  await config.set(language, 'es')
  // An equal value leaves no key that differs, so no listener is called.
  await config.set(language, 'es')
  expect(heard).toEqual([['language']])

  const otherProcess = new ConfigStore(file)
  await otherProcess.set(rules, ['rm'])
  // The other store does not know these listeners. They hear of its write through the watched
  // folder, at a moment that the test can only wait for.
  await expect.poll(() => heard).toEqual([['language'], ['rules']])

  const fields = { 'organization.maxEffort': 'high' }
  const policy = setting('settingsSync', { schema: z.unknown() })
  await config.set(policy, { base: { managedPolicy: true, fields } })
  // Only `settingsSync` is stored, but its policy imposes a second setting. Imposed values are
  // compared apart from the stored ones, so that key is told, too.
  expect(heard.at(-1)).toEqual(['settingsSync', 'organization.maxEffort'])
  expect(config.get(maxEffort)).toBe('high')
  leave()
  await config.set(language, 'en')
  expect(heard).toHaveLength(3)
})

test('nobody changes the shared configuration by accident', async () => {
  await config.set(rules, ['rm'])
  // The array is frozen, so `pop` throws instead of changing what all callers share.
  expect(() => config.get(rules).pop()).toThrow(TypeError)
})

// A `language` of `en` in the file selects the English message. Without it the message is Spanish.
test.each([
  ['3', 'fue escrito por una version mas nueva de loomdesk (esquema 3; esta copia solo entiende hasta 2). No se toca'],
  ['3,"language":"en"', 'was written by a newer LoomDesk, and stays as it is.'],
  ['"2"', 'dice "__loomdeskConfigVersion": "2", que no es una versión.'],
  ['0,"language":"en"', 'says "__loomdeskConfigVersion": 0, which is no version.'],
])('a file of version %s is neither written nor read as empty', async (version, reason) => {
  const content = `{"rules":["rm"],"__loomdeskConfigVersion":${version}}`
  writeFileSync(file, content)
  expect(() => config.get(rules)).toThrow(`${file} ${reason}`)
  // A write has to fail as well, or it would replace content that this build does not understand.
  await expect(config.set(language, 'es')).rejects.toThrow(`${file} ${reason}`)
  expect(readFileSync(file, 'utf8')).toBe(content)
})

test('all settings hold while a person saves the file by hand, with a mistake at first', async () => {
  const warn = vi.spyOn(process, 'emitWarning').mockReturnValue()
  await config.set(rules, ['rm'])
  const typed = '{"rules":["rm","git push"],}'
  // An empty file, a trailing comma and a list instead of an object: none gives settings, so each
  // read answers with those known last.
  for (const content of ['', typed, '[]']) {
    writeFileSync(file, content)
    expect(config.get(rules)).toEqual(['rm'])
  }
  renameSync(file, `${file}~`)
  expect(config.get(rules)).toEqual(['rm'])
  // The write builds on the remembered settings and creates the file again, with `rules` still in
  // it.
  await config.set(language, 'es')
  expect(stored()).toMatchObject({ rules: ['rm'], language: 'es' })

  writeFileSync(file, typed)
  // The new zoom joins the settings known last. The `git push` of the damaged text is not taken
  // over, but the text itself is kept aside.
  await config.set(uiZoom, 1.5)
  expect(stored()).toMatchObject({ rules: ['rm'], language: 'es', 'ui.zoom': 1.5 })
  expect(readFileSync(`${file}.corrupt-0`, 'utf8')).toBe(typed)
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('go on as they were'))
  // Only damage that is met before the first successful read is reported here, and this store had
  // its copy long before.
  expect(config.damage).toBeUndefined()

  writeFileSync(file, '{"rules":["rm","git push"]}')
  expect(config.get(rules)).toEqual(['rm', 'git push'])
  warn.mockRestore()
})

test('a process that begins while the file holds a mistake takes no setting from the others', async () => {
  const warn = vi.spyOn(process, 'emitWarning').mockReturnValue()
  writeFileSync(file, '{"rules":["rm"]}')
  expect(config.get(rules)).toEqual(['rm'])
  writeFileSync(file, '{"rules":["rm","git push"],}')
  const second = new ConfigStore(file)
  // This store has nothing in memory yet, so the rules come from the `.last-good` copy that the
  // first store's read has left.
  expect(second.get(rules)).toEqual(['rm'])
  expect(second.damage).toEqual({ preservedPath: `${file}.corrupt-0`, startsAnew: false })
  await second.set(language, 'es')
  expect([config.get(rules), config.get(language)]).toEqual([['rm'], 'es'])

  // What this process has written is known, too, and what nobody else may read stays so.
  writeFileSync(file, '')
  expect(new ConfigStore(file).get(language)).toBe('es')
  // The backup holds the same settings as the file, so its mode lets nobody but the owner read it.
  expect(statSync(`${file}.last-good`).mode & 0o777).toBe(0o600)
  warn.mockRestore()
})

test.each(['{"language":', '[]'])('a file that holds %s is kept aside, and the person is told', (content) => {
  const warn = vi.spyOn(process, 'emitWarning').mockReturnValue()
  writeFileSync(file, content)
  expect(config.get(language)).toBeUndefined()
  // Nothing good was ever read, so there is no backup to go on from: the settings start anew, and
  // the folder holds only the damaged file under its new name.
  expect(readdirSync(folder)).toEqual(['config.json.corrupt-0'])
  expect(readFileSync(`${file}.corrupt-0`, 'utf8')).toBe(content)
  expect(warn).toHaveBeenCalledWith(expect.stringContaining(`${file}.corrupt-0`))
  expect(config.damage).toEqual({ preservedPath: `${file}.corrupt-0`, startsAnew: true })
  warn.mockRestore()
})
