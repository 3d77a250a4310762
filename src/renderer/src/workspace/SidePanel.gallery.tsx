/*
 * Shows the side panel in three states for the gallery. Example takes the first tabs of one shared
 * list and keeps the open one in its own state, so the examples can be clicked through
 * independently.
 */
import { Bot, Code, Globe, ListChecks, Terminal } from 'lucide-react'
import { useState } from 'react'
import type { Gallery } from '../gallery/gallery.ts'
import { SidePanel, type SidePanelTab } from './SidePanel.tsx'

function SamplePanel() {
  return (
    <ol className="divide-y divide-border">
      {['Read the parser', 'Move the tokens into a table of their own', 'Run the tests'].map((step) => (
        <li key={step} className="px-4 py-2">
          {step}
        </li>
      ))}
    </ol>
  )
}

/**
 * Throws whenever it is drawn, to show what the panel makes of a tab whose content fails.
 */
function BrokenPanel(): never {
  throw new Error('The plan is not readable.')
}

const tabs: SidePanelTab[] = [
  { id: 'plan', label: 'settings.memory', icon: ListChecks, content: <SamplePanel /> },
  { id: 'browser', label: 'settings.sync', icon: Globe, content: <BrokenPanel /> },
  { id: 'code', label: 'chat.code', icon: Code, content: <SamplePanel /> },
  { id: 'terminal', label: 'settings.usage', icon: Terminal, content: <SamplePanel /> },
  { id: 'agents', label: 'settings.profiles', icon: Bot, content: <SamplePanel /> },
]

/**
 * The tab named by first must be among the first count tabs. Terminal is the fourth, so it needs a
 * count of at least 4; with 5, the panel writes out only its name, while with 3 all names are
 * written.
 */
function Example({ count, first = 'plan' }: { count: number; first?: string }) {
  const [openTab, setOpenTab] = useState(first)
  return (
    <div className="h-60 max-w-110 border border-border">
      <SidePanel tabs={tabs.slice(0, count)} openTab={openTab} onTabChange={setOpenTab} />
    </div>
  )
}

export default {
  title: 'Panel',
  examples: {
    'A few tabs': <Example count={3} />,
    'More than have room for their names': <Example count={5} first="terminal" />,
    'A tab that cannot be shown': <Example count={2} first="browser" />,
  },
} satisfies Gallery
