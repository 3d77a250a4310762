export { parseMarkdownFrontmatter } from './frontmatter.ts'
