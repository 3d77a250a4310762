/*
 * Shows the file tree, the editor pane and the bar for save problems as gallery examples, with
 * canned answers in place of the file system. The path that an example asks for decides its
 * outcome: `fs:read` derives the binary and truncated flags or an error from it, and
 * `fs:readAttachment` has a picture for `logo.png` alone. `fs:tree` answers the top level for an
 * empty path and two files below any other.
 */
import type { FileReading } from '@loomdesk/ipc/areas/fs'
import type { Gallery } from '../../gallery/gallery.ts'
import { EditorPane } from './EditorPane.tsx'
import { documentOf } from './fileDocuments.ts'
import { FileTreePanel } from './FileTreePanel.tsx'
import type { SaveProblem } from './saveProblem.ts'
import { SaveProblemBar } from './SaveProblemBar.tsx'

const reading: FileReading = {
  content: `/** What a cart costs, in cents. */
export function totalOf(items: readonly Item[]): number {
  const sum = items.reduce((total, { price, count }) => total + price * count, 0)
  return sum - discountFor(sum) // The largest that fits.
}
`,
  truncated: false,
  binary: false,
  encoding: { name: 'utf-8', bom: false },
  digest: '1',
}

/**
 * The markup has to be encoded because the `#` of its colour would otherwise begin the fragment of
 * the address and cut the picture off.
 */
const picture = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 3"><path d="M1 2h7M1 1h4" stroke="#8ab0ea"/></svg>')}`

const pane = (path: string, height: string) => (
  <div className={`max-w-120 border border-border ${height}`}>
    <EditorPane sessionId="changed" path={path} />
  </div>
)

/**
 * The bars share one document, since `documentOf` answers the same one for the same session and
 * path. Only the problem differs between them.
 */
function ProblemBar({ problem }: { problem: SaveProblem }) {
  return (
    <div className="max-w-120">
      <SaveProblemBar
        document={documentOf('changed', 'src/cart.ts')}
        problem={problem}
        onLeave={() => {}}
        onClose={() => {}}
      />
    </div>
  )
}

export default {
  title: 'Files',
  examples: {
    'All files': (
      <div className="h-80 w-66 border border-border bg-sunken pt-2">
        <FileTreePanel sessionId="changed" />
      </div>
    ),
    'A text': pane('src/cart.ts', 'h-40'),
    'A picture': pane('logo.png', 'h-40'),
    'No text': pane('shop.zip', ''),
    'Too large': pane('access.log', ''),
    'No such file': pane('src/gone.ts', ''),
    'Changed by somebody else': <ProblemBar problem={{ kind: 'changed' }} />,
    Deleted: <ProblemBar problem={{ kind: 'gone' }} />,
    'Not saved': <ProblemBar problem={{ kind: 'failed', message: 'There is no space left on the disk.' }} />,
  },
  answers: {
    'fs:follow': undefined,
    'fs:tree': ({ path }) =>
      path
        ? ['cart.ts', 'a-file-with-a-name-that-is-longer-than-the-column.test.ts'].map((name) => ({
            name,
            path: `${path}/${name}`,
            isFolder: false,
          }))
        : [
            { name: 'src', path: 'src', isFolder: true },
            { name: 'año.sql', path: 'año.sql', isFolder: false },
            { name: 'logo.png', path: 'logo.png', isFolder: false },
            { name: 'README.md', path: 'README.md', isFolder: false },
          ],
    'fs:read'({ path }) {
      // The marker in the message carries the key `files.missing` and its values, so the text
      // needs the same `path` placeholder.
      if (path === 'src/gone.ts') throw new Error(`There is no file ⟦i18n:files.missing {"path":"${path}"}⟧`)
      // Every path that does not throw gets the same text and digest. For example, `access.log`
      // comes back truncated but not binary, while `logo.png` and `shop.zip` come back binary but
      // not truncated.
      return { ...reading, binary: /png|zip/.test(path), truncated: path.endsWith('.log') }
    },
    'fs:readAttachment'({ path }) {
      if (path !== 'logo.png') throw new Error('It is no picture.')
      return { dataUrl: picture, mediaType: 'image/svg+xml', bytes: 100 }
    },
  },
} satisfies Gallery
