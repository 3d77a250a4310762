/*
 * Checks how names of hosts and models become addresses, and how sources, the hub's search and the
 * catalogue behave through `invoke`. The first tests call the plain functions with tables of
 * input. The later ones open a world with a pretended registry, which records its requests and can
 * be broken on purpose, and their steps build on each other.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { manifestUrl, validateSourceHost } from './modelSources.ts'
import { openOllamaWorld } from './ollama.fixture.ts'

test.each([
  ['localhost', '"localhost" does not look like a host name'],
  ['https://hub.example', 'A source host is a bare host name, without "http://" — got "https://hub.example".'],
  ['hub.example/models', 'cannot contain spaces or slashes'],
  ['good.org@evil.org', 'does not look like a host name'],
  ['good.org?x=.', 'does not look like a host name'],
  ['127.1', 'does not look like a host name'],
])('%s is no host of a source', (host, refusal) => {
  expect(() => validateSourceHost(host)).toThrow(refusal)
})

// Empty text and blanks stand for Ollama's library. Parsing drops port 443 as the default of
// https, so "hub.example:443" passes only because that form is compared as well.
test.each(['', ' ', 'hub.example', 'Hub.example:8443', 'hub.example:443', '10.0.0.7:5000'])('"%s" is one', (host) => {
  expect(() => validateSourceHost(host)).not.toThrow()
})

// A name without a slash goes under `library/`, and one without a tag gets `latest`. In the last
// row "%" itself is encoded, so "%2e" arrives as "%252e" and is not read as a dot.
test.each([
  ['', 'qwen3:8b', 'https://library.example/v2/library/qwen3/manifests/8b'],
  ['', 'qwen3', 'https://library.example/v2/library/qwen3/manifests/latest'],
  ['hf.co', 'hf.co/a/b:Q4_K_M', 'https://hf.co/v2/a/b/manifests/Q4_K_M'],
  ['hf.co', 'a/b', 'https://hf.co/v2/a/b/manifests/latest'],
  ['', 'a/b%2e?c#d', 'https://library.example/v2/a/b%252e%3Fc%23d/manifests/latest'],
])('in "%s", the model %s is described at %s', (host, model, url) => {
  expect(manifestUrl({ host }, model, 'library.example')).toBe(url)
})

// Repository and tag are checked apart: "a:.." has a harmless repository, and its tag is what gets
// refused.
test.each(['../catalog', 'a/../../b', 'a/.', 'a:..'])('%s leads nowhere else in a registry', (model) => {
  expect(() => manifestUrl({ host: '' }, model, 'library.example')).toThrow('cannot be the name of a model')
})

test('a name that does not exist and a registry that cannot be asked are told apart', async () => {
  const { registry, invoke } = await openOllamaWorld()
  const look = (model: string, sourceId = 'ollama') => invoke('ollama:exists', { sourceId, model })
  await expect(look('qwen3:8b')).resolves.toEqual({
    fullName: 'qwen3:8b',
    registryHost: registry.host,
    exists: true,
    sizeBytes: 5.2e9,
  })
  await expect(look('qwen3:9b')).resolves.toMatchObject({ exists: false })
  // Only a 404 means that a model does not exist. A 503 says nothing about it, so the question
  // fails instead of answering no.
  registry.isBroken = true
  await expect(look('qwen3:8b')).rejects.toThrow(
    `${registry.host} answered HTTP 503 Service Unavailable for "qwen3:8b".`,
  )

  // Nothing is expected to listen on port 1, so the connection itself fails, not the answer.
  const mine = { name: 'Mine', host: '127.0.0.1:1', search: 'none' as const }
  const id = (await invoke('ollama:saveSource', mine)).at(-1)?.id ?? ''
  await expect(look('m', id)).rejects.toThrow('Cannot reach 127.0.0.1:1 to check "127.0.0.1:1/m"')
  // Saving with an `id` changes that source and adds none: the two built-in ones and this one make
  // three.
  await expect(invoke('ollama:saveSource', { ...mine, id, host: registry.host })).resolves.toHaveLength(3)
  registry.isBroken = false
  await expect(look('llama3.1:8b', id)).resolves.toMatchObject({
    fullName: `${registry.host}/llama3.1:8b`,
    exists: true,
  })
  await expect(invoke('ollama:hideSource', { id: 'ollama', hidden: true })).resolves.toContainEqual(
    expect.objectContaining({ id: 'ollama', hidden: true }),
  )
  await expect(invoke('ollama:deleteSource', { id: 'ollama' })).rejects.toThrow('It can only be hidden')
  await expect(invoke('ollama:deleteSource', { id })).resolves.toHaveLength(2)
  await expect(look('m', id)).rejects.toThrow(`There is no model source with id "${id}".`)
})

test('the hub is searched for models that a server can download', async () => {
  const { registry, invoke } = await openOllamaWorld()
  await expect(invoke('ollama:search', { query: 'small coder' })).resolves.toMatchObject([
    { name: 'hf.co/pretend/small-coder-GGUF', source: 'huggingface', downloads: 120_000 },
    { name: 'hf.co/pretend/large-coder-GGUF' },
  ])
  // The whole query is compared, so the order of its parameters counts, and the space in the
  // search becomes "+".
  expect(registry.requests).toEqual(['/api/models?search=small+coder&apps=ollama&sort=downloads&direction=-1&limit=25'])
  const repo = 'hf.co/pretend/small-coder-GGUF'
  await expect(invoke('ollama:quantizations', { repo })).resolves.toEqual(['BF16', 'Q4_K_M', 'Q8_0'])
})

test('the catalogue begins with examples once, and belongs to the person from then on', async () => {
  const { invoke, restart, dataDir } = await openOllamaWorld()
  const names = async () => (await invoke('ollama:catalog')).map(({ name }) => name)
  const examples = await names()
  expect(examples).toHaveLength(17)
  for (const name of examples) await invoke('ollama:catalogRemove', { name })
  await restart()
  // An emptied catalogue stays empty after a restart. The examples come back neither one by one
  // nor together.
  expect(await names()).toEqual([])

  await invoke('ollama:catalogAdd', { name: '  mi-modelo:7b  ', description: ' uno ', sizeLabel: '  ~4 GB  ' })
  // Adding a name again replaces its entry, so three are left, and the first name was stored
  // without its blanks.
  for (const name of ['b', 'c', 'mi-modelo:7b']) await invoke('ollama:catalogAdd', { name, description: 'dos' })
  // Names that are not in the catalogue are passed over, and entries that were not named follow
  // behind.
  await expect(invoke('ollama:catalogReorder', { names: ['c', 'other'] })).resolves.toMatchObject([
    { name: 'c' },
    { name: 'mi-modelo:7b', source: 'saved', description: 'dos' },
    { name: 'b' },
  ])
  const before = readFileSync(join(dataDir, 'ollama-catalog.json'), 'utf8')
  await expect(invoke('ollama:catalogAdd', { name: '  ' })).rejects.toThrow('needs a name')
  // The refusal comes before anything is written, so the stored text stays the same to the letter.
  expect(readFileSync(join(dataDir, 'ollama-catalog.json'), 'utf8')).toBe(before)
})
