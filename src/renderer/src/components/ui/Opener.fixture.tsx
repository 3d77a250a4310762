import { useState, type ReactNode } from 'react'
import { Button } from './index.ts'

/** Shows a dialog that is there as long as it is open. */
export function Opener({ name, children }: { name: string; children(onClose: () => void): ReactNode }) {
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <Button variant="secondary" onClick={() => setOpen(true)}>
        {name}
      </Button>
      {isOpen && children(() => setOpen(false))}
    </>
  )
}
