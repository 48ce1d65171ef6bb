export type * from './view-model';
