/*
 * Sets out a gallery page of the layers that float above a window: drop-down menus, a context
 * menu, a popover and tooltips. The examples are elements made once, when the module loads, so
 * state has no place in them; the one menu that needs state is a component of its own, put among
 * them like any other. The menu entries have no onSelect, so choosing one does nothing beyond what
 * the menu itself does. Both kinds of menu nest alike: trigger and content in a root, and a
 * sub-menu as a smaller pair of the same inside the content.
 */
import { Archive, Copy, Ellipsis, Folder, GitBranch, Palette, Pencil, SlidersHorizontal, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { Gallery } from '../../gallery/gallery.ts'
import {
  Button,
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuLabel,
  ContextMenuSeparator,
  ContextMenuSub,
  ContextMenuSubContent,
  ContextMenuSubTrigger,
  ContextMenuTrigger,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
  Field,
  IconButton,
  Input,
  Popover,
  PopoverContent,
  PopoverTrigger,
  Tooltip,
} from './index.ts'

/**
 * The radio group is controlled. Picking a row calls setMode with that row's value, which comes
 * back through the group and moves the check mark: from "ask", a click on Plan makes it "plan".
 * The state sits here, outside the content, because the content is unmounted when the menu closes
 * and would forget the choice.
 */
function ModeMenu() {
  // Must equal the value of one of the rows below, or the menu would open with nothing checked.
  const [mode, setMode] = useState('ask')
  // With asChild the Button itself becomes the trigger, so no button ends up inside another. The
  // set width lets the descriptions wrap rather than stretch the menu.
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost">Mode</Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent className="w-72">
        <DropdownMenuRadioGroup value={mode} onValueChange={setMode}>
          <DropdownMenuRadioItem value="ask" description="Reads freely and asks before it changes anything">
            Ask first
          </DropdownMenuRadioItem>
          <DropdownMenuRadioItem value="edit" description="Edits files and asks before it runs commands">
            Edit
          </DropdownMenuRadioItem>
          <DropdownMenuRadioItem value="plan" description="Writes a plan and changes nothing">
            Plan
          </DropdownMenuRadioItem>
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/**
 * Checked against Gallery by satisfies, which keeps the narrower type of the literal. The popover
 * content carries an aria-label because no heading inside it could give it a name.
 */
export default {
  title: 'Menus',
  examples: {
    'Drop-down menus': (
      <div className="flex flex-wrap gap-2">
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <IconButton icon={Ellipsis} label="Session menu" />
          </DropdownMenuTrigger>
          <DropdownMenuContent>
            <DropdownMenuLabel>Fix the login redirect</DropdownMenuLabel>
            <DropdownMenuItem icon={Pencil} shortcut="F2">
              Rename
            </DropdownMenuItem>
            <DropdownMenuItem icon={Copy}>Copy the path</DropdownMenuItem>
            <DropdownMenuSub>
              <DropdownMenuSubTrigger icon={Folder}>Move to</DropdownMenuSubTrigger>
              <DropdownMenuSubContent>
                <DropdownMenuItem>website</DropdownMenuItem>
                <DropdownMenuItem>billing-service</DropdownMenuItem>
              </DropdownMenuSubContent>
            </DropdownMenuSub>
            <DropdownMenuItem icon={GitBranch} disabled>
              Open a pull request
            </DropdownMenuItem>
            <DropdownMenuSeparator />
            <DropdownMenuItem icon={Archive}>Archive</DropdownMenuItem>
            <DropdownMenuItem icon={Trash2} danger>
              Delete…
            </DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
        <ModeMenu />
      </div>
    ),
    'Context menu': (
      <ContextMenu>
        <ContextMenuTrigger className="grid h-20 max-w-sm place-items-center rounded-block border border-dashed border-border-strong text-muted">
          Right click, or press long
        </ContextMenuTrigger>
        <ContextMenuContent>
          <ContextMenuLabel>website</ContextMenuLabel>
          <ContextMenuItem icon={Pencil}>Rename</ContextMenuItem>
          <ContextMenuSub>
            <ContextMenuSubTrigger icon={Palette}>Colour</ContextMenuSubTrigger>
            <ContextMenuSubContent>
              <ContextMenuItem>None</ContextMenuItem>
              <ContextMenuItem>Blue</ContextMenuItem>
            </ContextMenuSubContent>
          </ContextMenuSub>
          <ContextMenuSeparator />
          <ContextMenuItem danger>Remove from the list</ContextMenuItem>
        </ContextMenuContent>
      </ContextMenu>
    ),
    Popover: (
      <Popover>
        <PopoverTrigger asChild>
          <Button variant="secondary">Budget</Button>
        </PopoverTrigger>
        <PopoverContent aria-label="Budget">
          <Field label="Stop at" hint="In dollars, for this session.">
            <Input inputMode="decimal" defaultValue="5.00" />
          </Field>
        </PopoverContent>
      </Popover>
    ),
    Tooltips: (
      <div className="flex gap-2">
        <Tooltip content="Everything the agent read counts against the context window, the files of earlier turns included.">
          <Button variant="secondary">Long text</Button>
        </Tooltip>
        <IconButton icon={SlidersHorizontal} label="With a shortcut" shortcut="Ctrl ," />
        <Tooltip content="">
          <Button variant="ghost">Without content</Button>
        </Tooltip>
      </div>
    ),
  },
} satisfies Gallery
