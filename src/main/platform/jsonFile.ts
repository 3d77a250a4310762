export { writeAllSync } from '@loomdesk/engine-shared/storage'
