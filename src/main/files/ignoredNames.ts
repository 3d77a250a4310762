/** Never listed, walked or found. */
export const IGNORED_NAMES: ReadonlySet<string> = new Set(['node_modules', '.git', '.hg', '.svn', '__pycache__'])
