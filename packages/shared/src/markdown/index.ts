export { parseMarkdownFrontmatter } from './frontmatter.ts'
export type { MarkdownFrontmatter } from './frontmatter.ts'
