import type { ProviderRecord } from './providerRecord.ts'

type Purpose = 'to change' | 'to delete' | 'to list its models' | 'to test'

/** Finds the provider that an agent means by an id, an alias or a name. It never guesses between two. */
export function resolverProveedor(
  providers: readonly ProviderRecord[],
  reference: string | undefined,
  purpose: Purpose,
): ProviderRecord {
  const [first, ...others] = providers
  if (!first) {
    throw new Error(
      'There are no providers configured in this app yet. Add the first one with providers_upsert (call providers_catalog to see the known services).',
    )
  }
  const list = providers.map(({ name, alias, id }) => `"${name}" (${alias}, id ${id})`).join(', ')
  if (reference === undefined) {
    if (others.length === 0) return first
    const message = `There are ${providers.length} providers, so you must say which one ${purpose}: ${list}.`
    throw new Error(`${message} Pass it in \`provider\`.`)
  }
  const byId = providers.find(({ id }) => id === reference)
  if (byId) return byId

  const wanted = toKey(reference)
  const byAlias = providers.filter(({ alias }) => toKey(alias) === wanted)
  const matches = byAlias.length > 0 ? byAlias : providers.filter(({ name }) => toKey(name) === wanted)
  const [match, ...twins] = matches
  if (!match) throw new Error(`There is no provider called "${reference}". Configured ones: ${list}.`)
  if (twins.length === 0) return match
  const ids = matches.map(({ id, name }) => `${id} ("${name}")`).join(', ')
  throw new Error(`More than one provider matches "${reference}". Use its id instead: ${ids}.`)
}

const toKey = (name: string) => name.trim().toLowerCase()
