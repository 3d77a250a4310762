/*
 * Shows the terminal tab row with sample programs, where choosing, closing and opening tabs change
 * only local state and no real terminal runs.
 */
import { useState } from 'react'
import type { Gallery } from '../../gallery/gallery.ts'
import { TerminalTabs } from './TerminalTabs.tsx'

/**
 * The program name doubles as the tab's id, so the names passed in must differ. `ended` has to
 * equal one of them to strike that tab. Opening a tab after a lone zsh adds "bash 2".
 */
function Example({ programs, ended }: { programs: string[]; ended?: string }) {
  const [tabs, setTabs] = useState(programs)
  const [active, setActive] = useState(programs[0])
  return (
    <div className="max-w-110 border border-border">
      <TerminalTabs
        tabs={tabs.map((program) => ({ id: program, program, hasEnded: program === ended }))}
        active={active}
        onChoose={setActive}
        onClose={(id) => setTabs(tabs.filter((tab) => tab !== id))}
        onOpen={() => setTabs([...tabs, `bash ${tabs.length + 1}`])}
      />
    </div>
  )
}

export default {
  title: 'Terminals',
  examples: {
    One: <Example programs={['zsh']} />,
    'Several, of which one has ended': <Example programs={['bash', 'npm run dev', 'vim']} ended="vim" />,
    'More than have room': (
      <Example
        programs={['npm run dev --workspace @shop/storefront', 'htop', 'python3', 'ssh', 'less', 'node', 'psql']}
      />
    ),
  },
} satisfies Gallery
