/*
 * Shows tabs, cards, rows and long output on a gallery page. Most examples are plain markup, but
 * the renamable rows and the shortened list are components, because they need state or a hook. The
 * long list and the scroll area draw the same generated lines, one from its beginning and the
 * other as a whole.
 */
import { Folder } from 'lucide-react'
import { useState } from 'react'
import type { Gallery } from '../../gallery/gallery.ts'
import {
  Card,
  CardDescription,
  CardTitle,
  Icon,
  ListRow,
  ScrollArea,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
  EditableTitle,
  useBeginning,
} from './index.ts'

/**
 * Renaming puts a changed copy of the list in the state, as React would not notice an array
 * altered in place. The rows are keyed by their place, since a key made from the title would
 * change with the name and mount the row anew.
 */
function Rows() {
  const [titles, setTitles] = useState([
    'website',
    'billing-service',
    'A folder with a name that is too long for the width of its row',
  ])
  // Holds a place and not a title, so the chosen row stays chosen when it is renamed.
  const [selected, setSelected] = useState(0)
  return (
    <div className="max-w-64">
      {titles.map((title, index) => (
        <EditableTitle
          key={index}
          title={title}
          label="Folder"
          adornment={<Icon icon={Folder} className="text-subtle" />}
          aria-current={index === selected}
          onActivate={() => setSelected(index)}
          onRename={(name) => setTitles(titles.with(index, name))}
        />
      ))}
    </div>
  )
}

/**
 * Made once for the module, so each render gets the same array. Counting starts at 0 and one is
 * added: the 40 lines run from `test/login.test.ts:1` to `test/login.test.ts:40`. The number makes
 * each line different, which lets LongList use the line itself as its key.
 */
const output = Array.from(
  { length: 40 },
  (_, line) => `test/login.test.ts:${line + 1}  redirects to the page asked for`,
)

function LongList() {
  // Asks for a beginning of 3 out of the 40 lines. `more` has to be rendered after them, as it
  // belongs to the part that is left out.
  const { shown, more } = useBeginning(output, 3)
  return (
    <div>
      {shown.map((line) => (
        <p key={line}>{line}</p>
      ))}
      {more}
    </div>
  )
}

/**
 * The third tab is disabled and has no content of its own, as it cannot be chosen. The interactive
 * card gets a `tabIndex` so that the keyboard can reach it too.
 */
export default {
  title: 'Blocks and rows',
  examples: {
    Tabs: (
      <Tabs defaultValue="changes" className="max-w-md">
        <TabsList>
          <TabsTrigger value="changes">Changes</TabsTrigger>
          <TabsTrigger value="files">Files</TabsTrigger>
          <TabsTrigger value="runs" disabled>
            Runs
          </TabsTrigger>
        </TabsList>
        <TabsContent value="changes" className="py-3">
          3 files changed
        </TabsContent>
        <TabsContent value="files" className="py-3">
          src, test
        </TabsContent>
      </Tabs>
    ),
    Cards: (
      <div className="grid max-w-2xl gap-3 sm:grid-cols-2">
        <Card>
          <CardTitle>Storage</CardTitle>
          <CardDescription>Sessions take 1.2 GB on this disk.</CardDescription>
        </Card>
        <Card interactive tabIndex={0}>
          <CardTitle>Login redirect</CardTitle>
          <CardDescription>A plan with 4 tasks, of which 2 are done.</CardDescription>
        </Card>
      </div>
    ),
    Rows: (
      <div className="max-w-64">
        <ListRow aria-current="page">
          <Icon icon={Folder} className="text-subtle" />
          Chosen
        </ListRow>
        <ListRow>
          <Icon icon={Folder} className="text-subtle" />
          Another
        </ListRow>
      </div>
    ),
    'Rows that take a new name': <Rows />,
    'Beginning of a long list': <LongList />,
    'Scroll area': (
      <ScrollArea
        aria-label="Output"
        className="h-40 max-w-md rounded-block border border-border bg-sunken p-3 font-mono text-code"
      >
        <pre>{output.join('\n')}</pre>
      </ScrollArea>
    ),
  },
} satisfies Gallery
