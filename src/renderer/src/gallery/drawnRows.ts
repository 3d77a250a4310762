interface Fiber {
  child: Fiber | null
  sibling: Fiber | null
  memoizedProps: RowProps | null
}

interface RowProps {
  event?: { id: string }
  isFirst?: boolean
}

/** For each change of the page, how many rows of the conversation were drawn again, which is when they get other properties. */
export const drawnRows: number[] = []

let known = new Map<string, RowProps>()

// React tells its developer tools of every change.
Object.assign(globalThis, {
  __REACT_DEVTOOLS_GLOBAL_HOOK__: {
    supportsFiber: true,
    inject: () => 1,
    onCommitFiberUnmount() {},
    onCommitFiberRoot(_: number, root: { current: Fiber }) {
      const rows = findRows(root.current)
      drawnRows.push([...rows].filter(([id, props]) => known.has(id) && !isSame(known.get(id)!, props)).length)
      known = rows
    },
  },
})

function findRows(root: Fiber): Map<string, RowProps> {
  const rows = new Map<string, RowProps>()
  const open = [root]
  for (let fiber = open.pop(); fiber; fiber = open.pop()) {
    const props = fiber.memoizedProps
    if (props?.event && props.isFirst !== undefined) rows.set(props.event.id, props)
    else if (fiber.child) open.push(fiber.child)
    if (fiber.sibling) open.push(fiber.sibling)
  }
  return rows
}

function isSame(one: RowProps, other: RowProps): boolean {
  return Object.entries(one).every(([name, value]) => Reflect.get(other, name) === value)
}
