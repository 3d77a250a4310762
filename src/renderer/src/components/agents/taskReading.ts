import { onEvent } from '../../ipc/index.ts'
import { SharedReading } from '../../store/index.ts'

/** What is read of a task may be long, and changes with every step of its agent. */
const READ_MS = 2_000

/** Something of a task that lists do not carry. It is read again while the agent goes on. */
export function createTaskReading<Value>(taskId: string, read: () => Promise<Value>): SharedReading<Value> {
  return new SharedReading({
    read,
    follow(onChange) {
      let timer: ReturnType<typeof setTimeout> | undefined
      const stop = onEvent((event) => {
        if (event.kind !== 'task-metrics' || event.payload.taskId !== taskId) return
        timer ??= setTimeout(() => {
          timer = undefined
          onChange()
        }, READ_MS)
      })
      return () => {
        stop()
        clearTimeout(timer)
      }
    },
  })
}
