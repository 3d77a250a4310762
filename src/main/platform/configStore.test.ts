import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getConfig, mutateConfig, setConfig } from './configStore.ts'

let folder: string
let file: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'config-'))
  file = join(folder, 'config.json')
  vi.stubEnv('LOOMDESK_DATA_DIR', folder)
})

afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

const stored = () => JSON.parse(readFileSync(file, 'utf8')) as unknown

test('a setting can be read as soon as it is stored, and unknown settings stay', async () => {
  expect(getConfig('git.authorName')).toBeUndefined()
  await setConfig('fromAnotherBuild', [1])
  await setConfig('git.authorName', 'Ana')
  expect(getConfig('git.authorName')).toBe('Ana')
  expect(getConfig('toString')).toBeUndefined()
  expect(stored()).toEqual({ __loomdeskConfigVersion: 2, fromAnotherBuild: [1], 'git.authorName': 'Ana' })
})

test('settings changed at the same time are all kept', async () => {
  await Promise.all(Array.from({ length: 10 }, (_, index) => setConfig(`setting${index}`, index)))
  expect(Object.keys(getConfig())).toHaveLength(11)
})

test('a file replaced by another process is seen at once, even with the same size and time', () => {
  writeFileSync(file, '{"language":"es"}')
  expect(getConfig('language')).toBe('es')
  expect(getConfig()).toBe(getConfig())

  const { atime, mtime } = statSync(file)
  writeFileSync(`${file}.new`, '{"language":"en"}')
  utimesSync(`${file}.new`, atime, mtime)
  utimesSync(file, atime, mtime)
  expect(getConfig('language')).toBe('es')
  renameSync(`${file}.new`, file)
  expect(getConfig('language')).toBe('en')
})

test('nobody changes the shared configuration by accident', async () => {
  await setConfig('permissions.bashDeny', ['rm'])
  const denied = getConfig('permissions.bashDeny') as string[]
  expect(() => denied.pop()).toThrow(TypeError)

  const length = await mutateConfig(async (config) => {
    await Promise.resolve()
    return (config['permissions.bashDeny'] as string[]).push('sudo')
  })
  expect(length).toBe(2)
  expect(getConfig('permissions.bashDeny')).toEqual(['rm', 'sudo'])
})

test('a change that fails leaves everything as it was', async () => {
  await setConfig('language', 'es')
  const failing = mutateConfig((config) => {
    config.language = 'en'
    throw new Error('no')
  })
  await expect(failing).rejects.toThrow('no')
  expect(getConfig('language')).toBe('es')
  expect(stored()).toMatchObject({ language: 'es' })
})

test('the file of a newer build is neither written nor read as empty', async () => {
  const content = '{"__loomdeskConfigVersion":3,"permissions.bashDeny":["rm"]}'
  writeFileSync(file, content)
  expect(() => getConfig('permissions.bashDeny')).toThrow('config schema version 3 is newer than supported 2')
  await expect(setConfig('language', 'es')).rejects.toThrow(
    `${file} fue escrito por una version mas nueva de loomdesk (esquema 3; esta copia solo entiende hasta 2). No se toca`,
  )
  expect(readFileSync(file, 'utf8')).toBe(content)
})

test.each(['{"language":', '[]'])('a file that holds %s is kept aside, and the person is told', (content) => {
  const warn = vi.spyOn(process, 'emitWarning').mockReturnValue()
  writeFileSync(file, content)
  expect(getConfig('language')).toBeUndefined()
  expect(readdirSync(folder)).toEqual(['config.json.corrupt-0'])
  expect(readFileSync(`${file}.corrupt-0`, 'utf8')).toBe(content)
  expect(warn).toHaveBeenCalledWith(expect.stringContaining(`${file}.corrupt-0`))
  warn.mockRestore()
})

test('a setting that the organisation imposes cannot be stored', async () => {
  await setConfig('settingsSync', { base: { managedPolicy: true, fields: { 'organization.maxEffort': 'high' } } })
  await expect(setConfig('organization.maxEffort', 'low')).rejects.toThrow('organización')
  await setConfig('git.authorName', 'Ana')
  expect(getConfig('git.authorName')).toBe('Ana')
  expect(getConfig('organization.maxEffort')).toBeUndefined()
})
