export { changeMarkdownFrontmatter, formatMarkdownFrontmatter, parseMarkdownFrontmatter } from './frontmatter.ts'
