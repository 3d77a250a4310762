/*
 * Puts dialogs, sheets and toasts on a gallery page, each behind something to press. Opener holds
 * the open state for most of them and hands it to a render function, whose dialog spreads it into
 * its props. FromMenu and Prompt stand apart, because one is opened by a menu item and the other
 * by a call that answers with a promise. Toasts need no state here, since they go straight to the
 * store.
 */
import { useState, type ReactNode } from 'react'
import type { Gallery } from '../../gallery/gallery.ts'
import { pushToast } from '../../store/index.ts'
import {
  Button,
  ConfirmModal,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  InfoModal,
  Modal,
  Sheet,
  usePromptModal,
} from './index.ts'

/**
 * Named like the props of the dialogs, so that `{...opening}` is enough to connect one.
 */
interface Opening {
  open: boolean
  onOpenChange(open: boolean): void
}

/**
 * The child is a function because the dialog needs state that lives here. It is called on each
 * render, also while `open` is false, so the dialog itself decides what a closed one shows. Each
 * Opener has its own state, and opening one leaves the others as they are.
 */
function Opener({ label, children }: { label: string; children(opening: Opening): ReactNode }) {
  const [open, onOpenChange] = useState(false)
  return (
    <>
      <Button variant="secondary" onClick={() => onOpenChange(true)}>
        {label}
      </Button>
      {children({ open, onOpenChange })}
    </>
  )
}

/**
 * The modal stands beside the menu and not within its content, so that it does not depend on the
 * menu staying open once the item has been chosen.
 */
function FromMenu() {
  const [open, setOpen] = useState(false)
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="secondary">From a menu</Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent>
          <DropdownMenuItem onSelect={() => setOpen(true)}>About this session</DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <InfoModal
        open={open}
        onOpenChange={setOpen}
        title="About this session"
        description="Started today at 09:12."
        closeLabel="Done"
      />
    </>
  )
}

function Prompt() {
  // The scope is a constant, so drawing this again does not end a prompt that is waiting. `modal`
  // has to be rendered below, as that is where the question appears.
  const { ask, modal } = usePromptModal('gallery')
  const rename = async () => {
    const name = await ask({ title: 'Rename session', label: 'Name', initialValue: 'Fix the login redirect' })
    // A cancelled prompt answers null, which leaves the name as it was and shows no toast.
    if (name) pushToast({ title: `Renamed to “${name}”` })
  }
  return (
    <>
      <Button variant="secondary" onClick={() => void rename()}>
        Prompt
      </Button>
      {modal}
    </>
  )
}

/**
 * One sentence serves as filler: once in each sheet, and 24 times in the long dialog to give it a
 * body that has to cope with much text.
 */
const paragraph = 'The agent keeps the whole history of a session, so that a summary can be checked against it.'

/**
 * The confirmation is marked destructive, which puts the first focus on Cancel, and its
 * `onConfirm` does nothing. The dialog that is not dismissible brings its own Stop button, which
 * calls `onOpenChange(false)` itself; without it there would be no way to close the example.
 */
export default {
  title: 'Dialogs and toasts',
  examples: {
    Dialogs: (
      <div className="flex flex-wrap gap-2">
        <Opener label="Confirmation">
          {(opening) => (
            <ConfirmModal
              {...opening}
              title="Delete this session?"
              description="Its history and the worktree with 3 uncommitted changes go with it."
              confirmLabel="Delete"
              cancelLabel="Cancel"
              destructive
              onConfirm={() => {}}
            />
          )}
        </Opener>
        <Prompt />
        <FromMenu />
        <Opener label="Long text">
          {(opening) => (
            <Modal
              {...opening}
              title="How long is the history of a session kept, and who can read it on a machine that several people use?"
              footer={<Button onClick={() => opening.onOpenChange(false)}>Done</Button>}
            >
              {Array.from({ length: 24 }, (_, index) => (
                <p key={index} className="mb-3 last:mb-0">
                  {paragraph}
                </p>
              ))}
            </Modal>
          )}
        </Opener>
        <Opener label="Not dismissible">
          {(opening) => (
            <Modal
              {...opening}
              dismissible={false}
              title="Saving"
              footer={
                <Button variant="secondary" onClick={() => opening.onOpenChange(false)}>
                  Stop
                </Button>
              }
            >
              The dialog stays until the file is written.
            </Modal>
          )}
        </Opener>
      </div>
    ),
    Sheets: (
      <div className="flex flex-wrap gap-2">
        {(['left', 'right', 'bottom'] as const).map((side) => (
          <Opener key={side} label={`From the ${side}`}>
            {(opening) => (
              <Sheet {...opening} side={side} title="Sessions">
                <p className="p-4 pt-0">{paragraph}</p>
              </Sheet>
            )}
          </Opener>
        ))}
      </div>
    ),
    Toasts: (
      <div className="flex flex-wrap gap-2">
        <Button variant="secondary" onClick={() => pushToast({ title: 'Session archived' })}>
          Title only
        </Button>
        <Button
          variant="secondary"
          onClick={() =>
            pushToast({
              title: 'The setting could not be saved because the disk is full',
              description:
                '“git.authorName” keeps its earlier value. Free some space and change it again; nothing else was lost, and running sessions go on.',
            })
          }
        >
          Long text
        </Button>
      </div>
    ),
  },
} satisfies Gallery
