const tokens = /\*\*\/|\*\*|\*|\?|\{([^}]*)\}|[^]/gu

/** A regular expression for the whole of a relative path. There are no bracket classes: "[" is an ordinary character. */
export function globToRegExp(pattern: string): RegExp {
  const source = pattern.replaceAll('\\', '/').replaceAll(tokens, (token, alternatives: string | undefined) => {
    if (alternatives !== undefined) return `(?:${alternatives.split(',').map(translateAlternative).join('|')})`
    switch (token) {
      case '**/':
        // Trying the short ways first takes a third of the time.
        return '(?:.*?/)?'
      case '**':
        return '.*'
      case '*':
        return '[^/]*'
      case '?':
        return '[^/]'
      default:
        return escape(token)
    }
  })
  return new RegExp(`^${source}$`, 'su')
}

function translateAlternative(text: string): string {
  return escape(text).replaceAll('*', '[^/]*')
}

function escape(text: string): string {
  return text.replaceAll(/[.+^${}()|[\]\\]/g, String.raw`\$&`)
}
