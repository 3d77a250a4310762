import { Button, DropdownMenuItem, Icon, IconButton, type ButtonProps } from '../components/ui/index.ts'
import type { Command } from './commands.ts'

/** A command as an icon. */
export function CommandIconButton({ command, ...rest }: { command: Command } & Omit<ButtonProps, 'children'>) {
  const { icon, label, shortcut, run } = command
  return <IconButton icon={icon} label={label} shortcut={shortcut} onClick={run} {...rest} />
}

/** A command as a button with its name. */
export function CommandButton({ command, ...rest }: { command: Command } & Omit<ButtonProps, 'children'>) {
  const { icon, label, run } = command
  return (
    <Button onClick={run} {...rest}>
      <Icon icon={icon} />
      {label}
    </Button>
  )
}

/** A command as the entry of a menu, drop-down or context. */
export function CommandItem({ command }: { command: Command }) {
  const { icon, label, shortcut, danger, run } = command
  return (
    <DropdownMenuItem icon={icon} shortcut={shortcut} danger={danger} onSelect={run}>
      {label}
    </DropdownMenuItem>
  )
}
