// Importing this module is enough for everything contributed to be there.
import.meta.glob('../**/*.contribution.ts', { eager: true })
