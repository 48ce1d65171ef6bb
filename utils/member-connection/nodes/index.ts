export { getMemberNodeCatalogue } from './catalogue';
export { pickLowestRttMemberNodeId } from './nearest';
