/*
 * Gallery examples that show the colours as labelled swatches and the text sizes as sample
 * sentences. The default export names the page and its examples, and `satisfies` checks it against
 * `Gallery` while keeping its own narrower type.
 */
import type { Gallery } from '../gallery/gallery.ts'

// Class names stand here in full, since the stylesheet holds only those that it finds in the sources.
const sizes = ['text-page', 'text-title', 'text-conversation', 'text-interface', 'text-secondary', 'text-meta']

/**
 * Each entry is a complete background class, used as it is for the block. The label drops the
 * prefix, so 'bg-border-strong' reads 'border-strong'.
 */
function Swatches({ colours }: { colours: readonly string[] }) {
  return (
    <div className="flex flex-wrap gap-3">
      {colours.map((colour) => (
        <div key={colour} className="w-28 text-meta text-muted">
          <div className={`mb-1 h-12 rounded-block border border-border ${colour}`} />
          {colour.replace('bg-', '')}
        </div>
      ))}
    </div>
  )
}

export default {
  title: 'Colours and type',
  examples: {
    Grounds: <Swatches colours={['bg-canvas', 'bg-sunken', 'bg-surface', 'bg-raised']} />,
    Lines: <Swatches colours={['bg-border', 'bg-border-strong']} />,
    Meanings: <Swatches colours={['bg-accent', 'bg-success', 'bg-warning', 'bg-error']} />,
    Text: (
      <div className="space-y-2">
        {sizes.map((size) => (
          <p key={size} className={size}>
            The agent changed three files <span className="text-muted">and asks before it runs the tests</span>
          </p>
        ))}
        <p className="font-mono text-code">git diff --stat</p>
      </div>
    ),
  },
} satisfies Gallery
