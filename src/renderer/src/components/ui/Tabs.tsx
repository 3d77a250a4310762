/*
 * Gives the Radix tabs their look and leaves the state and the keyboard to Radix. A trigger and
 * its content find each other by an equal `value`, which passes through with the other props.
 */
import { Tabs as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

export const Tabs = Primitive.Root

export function TabsList({ className, ...rest }: ComponentProps<typeof Primitive.List>) {
  return (
    <Primitive.List
      className={cn('flex gap-4 overflow-x-auto overflow-y-hidden border-b border-border', className)}
      {...rest}
    />
  )
}

/**
 * Radix sets `data-state`, so the chosen look needs no prop. The line below is there in both
 * states and changes only its colour.
 */
export function TabsTrigger({ className, ...rest }: ComponentProps<typeof Primitive.Trigger>) {
  return (
    <Primitive.Trigger
      className={cn(
        'focus-ring -mb-px flex h-9 min-h-control shrink-0 cursor-default items-center gap-1.5 border-b-2 border-transparent text-muted',
        'transition-colors hover:text-fg disabled:pointer-events-none disabled:opacity-50',
        'data-[state=active]:border-accent data-[state=active]:font-medium data-[state=active]:text-fg',
        className,
      )}
      {...rest}
    />
  )
}

export function TabsContent({ className, ...rest }: ComponentProps<typeof Primitive.Content>) {
  return <Primitive.Content className={cn('focus-ring', className)} {...rest} />
}
