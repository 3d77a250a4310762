export { formatMarkdownFrontmatter, parseMarkdownFrontmatter } from './frontmatter.ts'
