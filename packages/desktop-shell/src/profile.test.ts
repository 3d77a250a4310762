/*
 * Checks that the profile functions keep the text around their own entries and recover from a
 * damaged file. No browser runs: the tests edit the Preferences file as a browser might have left
 * it, then prepare the profile again and read the result.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { useFolder } from '../../../test/support/folder.ts'
import { prepareProfile, readPlacement, writePlacement } from './profile.ts'

const placement = { normal: { x: -1200, y: 40, width: 1000, height: 700 }, maximized: true }
let folder: string
const preferences = () => join(folder, 'Default', 'Preferences')
beforeEach(() => {
  folder = useFolder()
  mkdirSync(join(folder, 'Default'))
})

test('the window keeps its place, and the browser every other setting to the letter', async () => {
  await prepareProfile(folder)
  // Neither number survives JSON.parse and JSON.stringify: 1.0 becomes 1, and the second is above
  // 2 ** 53 and would be rounded. So the test fails if the file is rewritten from parsed values.
  const added = readFileSync(preferences(), 'utf8').replace('{', '{"zoom":1.0,"time":13443248810979290123,')
  writeFileSync(preferences(), added)
  writePlacement(folder, placement)
  await prepareProfile(folder)
  expect(readPlacement(folder)).toEqual(placement)
  expect(readFileSync(preferences(), 'utf8')).toMatch(/^\{"zoom":1\.0,"time":13443248810979290123,/)
})

test.each(['', '{"browser":{"app_win', '{}', 'null'])(
  'after a damage the window opens all the same: %j',
  async (content) => {
    writeFileSync(preferences(), content)
    expect(readPlacement(folder)).toBeUndefined()
    await prepareProfile(folder)
    // Needs the file that prepareProfile has just written anew, since writePlacement does nothing
    // without an entry to replace.
    writePlacement(folder, placement)
    expect(readPlacement(folder)).toEqual(placement)
  },
)

test.each([
  '',
  '"download":{"default_directory":"/home/ana/{\\"x\\"}"},"download_bubble":{},',
  '"download_bubble":{"partial_view_enabled":true,"shown":1},',
])(
  'a browser of an earlier version asks where to save as well, and shows nothing over the window: %j',
  async (earlier) => {
    await prepareProfile(folder)
    const [hidden = ''] =
      readFileSync(preferences(), 'utf8').match(/"download":\{.*?\},"download_bubble":\{.*?\},/) ?? []
    writeFileSync(preferences(), readFileSync(preferences(), 'utf8').replace(hidden, earlier))
    await prepareProfile(folder)
    expect(readPlacement(folder)).toBeDefined()
    // An empty earlier text parses as {} and adds nothing here. The second case must keep its
    // folder, though the braces and escaped quotes in it could end a simpler match too early.
    expect(JSON.parse(readFileSync(preferences(), 'utf8'))).toMatchObject({
      download: { prompt_for_download: true, ...JSON.parse(`{${earlier.replace(/,$/, '')}}`).download },
      download_bubble: { partial_view_enabled: false },
    })
  },
)
