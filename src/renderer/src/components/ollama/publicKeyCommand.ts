const LOCAL_COMMAND = 'cat ~/.ollama/id_ed25519.pub'
const LOCAL_HOSTS = ['localhost', '127.0.0.1', '::1', '[::1]']

/** What prints the key with which a server signs in to registries. */
export function publicKeyCommand(baseUrl: string): string {
  const host = URL.parse(baseUrl)?.hostname
  return !host || LOCAL_HOSTS.includes(host) ? LOCAL_COMMAND : `ssh ${host} ${LOCAL_COMMAND}`
}
