import { type DBSchema, type IDBPDatabase, openDB } from 'idb'

/** Answers the one connection of the page. After a failure, or when it was closed, the next call opens it again. */
export function pageDatabase<Schema extends DBSchema>(
  name: string,
  create: (database: IDBPDatabase<Schema>) => void,
): () => Promise<IDBPDatabase<Schema>> {
  let database: Promise<IDBPDatabase<Schema>> | undefined
  const forget = () => (database = undefined)

  const connect = () => {
    const { promise: blocked, reject } = Promise.withResolvers<never>()
    const connection = openDB<Schema>(name, 1, {
      upgrade: create,
      blocked: () => reject(new Error(`The storage "${name}" is blocked by another window`)),
      blocking(_, __, event) {
        forget()
        ;(event.target as IDBDatabase).close()
      },
      terminated: forget,
    })
    return Promise.race([connection, blocked])
  }
  return () =>
    (database ??= connect().catch((error: unknown) => {
      forget()
      throw error
    }))
}
