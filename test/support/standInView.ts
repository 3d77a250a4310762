export { StandInView } from '../../src/main/browser/standInView.fixture.ts'
