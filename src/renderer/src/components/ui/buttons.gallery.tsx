/*
 * Lays out the button examples of a gallery page: variants, disabled buttons, sizes and buttons
 * with only an icon. The first two are mapped from one list, so a variant added there shows up in
 * both. None of the buttons has a click handler.
 */
import { Archive, Ellipsis, Plus, Settings } from 'lucide-react'
import type { Gallery } from '../../gallery/gallery.ts'
import { Button, Icon, IconButton } from './index.ts'

/**
 * `as const` keeps the four names as literal types; as a plain array they would widen to string
 * and no longer fit a `variant` that takes certain names only.
 */
const variants = ['primary', 'secondary', 'ghost', 'danger'] as const

/**
 * `satisfies` checks the object against the gallery's type, yet leaves the export its own narrower
 * type.
 */
export default {
  title: 'Buttons',
  examples: {
    Variants: (
      <div className="flex flex-wrap gap-2">
        {variants.map((variant) => (
          <Button key={variant} variant={variant}>
            {variant === 'danger' ? 'Delete session' : 'New session'}
          </Button>
        ))}
      </div>
    ),
    Disabled: (
      <div className="flex flex-wrap gap-2">
        {variants.map((variant) => (
          <Button key={variant} variant={variant} disabled>
            New session
          </Button>
        ))}
      </div>
    ),
    Sizes: (
      <div className="flex flex-wrap items-center gap-2">
        {(['sm', 'md', 'lg'] as const).map((size) => (
          <Button key={size} size={size} variant="secondary">
            <Icon icon={Plus} size="sm" />
            Add folder
          </Button>
        ))}
      </div>
    ),
    'Icon buttons': (
      <div className="flex flex-wrap items-center gap-1">
        <IconButton icon={Plus} label="New session" shortcut="Ctrl N" />
        <IconButton icon={Settings} label="Settings" />
        <IconButton icon={Archive} label="Archive" disabled />
        <IconButton icon={Ellipsis} label="More" size="sm" />
        <IconButton icon={Plus} label="Add folder" variant="secondary" />
      </div>
    ),
  },
} satisfies Gallery
