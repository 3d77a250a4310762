// Cuts the pictures that boards can use out of the icon packages, which have thousands. Run it with
// `node tools/run.mjs flowboardIcons` after updating the packages or changing the list of names.
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { FLOWBOARD_ICON_NAMES } from '@loomdesk/ipc/constants/flowboardIcons'
import { projectRoot, run } from './process.ts'

/**
 * An icon carries its own size only where it differs from that of its package.
 */
interface Picture {
  body: string
  width?: number
  height?: number
}

interface IconPackage {
  icons: Record<string, Picture>
  width: number
  height: number
}

/**
 * Maps each collection to its default size and its chosen icons, both under the names that
 * `FLOWBOARD_ICON_NAMES` gives them. Each package is read and parsed whole, but only the listed
 * icons go on.
 */
const pictures = Object.fromEntries(
  Object.entries(FLOWBOARD_ICON_NAMES).map(([collection, names]) => {
    const path = join(projectRoot, 'node_modules/@iconify-json', collection, 'icons.json')
    const { icons, width, height } = JSON.parse(readFileSync(path, 'utf8')) as IconPackage
    const chosen = names.map((name) => {
      const icon = icons[name]
      // A missing name ends the run before anything is written, so the previous file of pictures
      // stays as it was.
      if (!icon) throw new Error(`The collection "${collection}" has no icon "${name}".`)
      // An absent width or height is undefined here, and `JSON.stringify` leaves such keys out of
      // the written file.
      return [name, { body: icon.body, width: icon.width, height: icon.height }]
    })
    return [collection, { width, height, icons: Object.fromEntries(chosen) }]
  }),
)

const file = join(projectRoot, 'src/renderer/src/components/flowboards/iconPictures.ts')
writeFileSync(
  file,
  `// Written by tools/flowboardIcons.ts. Make changes there.
// The pictures are from Phosphor Icons and Fluent Emoji, both under the MIT license.
import type { FlowboardIconCollection } from '@loomdesk/ipc/constants/flowboardIcons'

interface IconPictures {
  width: number
  height: number
  /** The icons by name. An icon without a size has that of the collection. */
  icons: Readonly<Record<string, { body: string; width?: number; height?: number }>>
}

export const ICON_PICTURES: Readonly<Record<FlowboardIconCollection, IconPictures>> = ${JSON.stringify(pictures)}
`,
)
// The pictures were written as one long line, so the formatter has to run after the write.
process.exitCode = await run('oxfmt', [file])
