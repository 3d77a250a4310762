export { openTeam } from '../../src/main/projects/team.fixture.ts'
