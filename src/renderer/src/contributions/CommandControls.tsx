import { Fragment } from 'react'
import {
  Button,
  DropdownMenuItem,
  DropdownMenuSeparator,
  Icon,
  IconButton,
  Tooltip,
  type ButtonProps,
} from '../components/ui/index.ts'
import { useWindowCommand, type Command } from './commands.ts'

interface CommandButtonProps extends Omit<ButtonProps, 'children'> {
  /** The id of a command of the window. */
  command: string
}

/** A command as an icon, while it can be used. */
export function CommandIconButton({ command: id, note, ...rest }: CommandButtonProps & { note?: string | false }) {
  const command = useWindowCommand(id)
  if (!command) return null
  const { icon, label, shortcut, run } = command
  const noted = note ? `${label} (${note})` : label
  return <IconButton icon={icon} label={noted} shortcut={shortcut} onClick={run} {...rest} />
}

/** A command as a button with its name. */
export function CommandButton({ command: id, ...rest }: CommandButtonProps) {
  const command = useWindowCommand(id)
  if (!command) return null
  const { icon, label, shortcut, run } = command
  return (
    <Tooltip content={shortcut && label} shortcut={shortcut}>
      <Button onClick={run} {...rest}>
        <Icon icon={icon} />
        {label}
      </Button>
    </Tooltip>
  )
}

/** Commands as the entries of a menu, drop-down or context. */
export function CommandItems({ commands }: { commands: readonly Command[] }) {
  return commands.map(({ id, icon, label, shortcut, danger, asks, order, run }, index) => (
    <Fragment key={id}>
      {order !== (commands[index - 1]?.order ?? order) && <DropdownMenuSeparator />}
      <DropdownMenuItem {...{ icon, shortcut, danger, asks }} onSelect={run}>
        {label}
      </DropdownMenuItem>
    </Fragment>
  ))
}
