import type { DashboardActions } from '../actions';
import type { DashboardInputs } from '../inputs';
import type { DashboardState } from '../state';
import type { CurrentNodeSummary, VeltraneHomeProps, VeltraneServerListProps, VeltraneSettingsPageProps } from './view-model';

export interface Sources {
  state: DashboardState;
  inputs: DashboardInputs;
  actions: DashboardActions;
}

/** What the branded pages draw of nodes and account: a member's, or the backend's rows and tier in their place. */
export interface LaneView {
  /** The connected node. Without one: the node that failed if that is what counts, or else the one that the next connect asks for. */
  currentNode(sources: Sources, failedId?: number | null): CurrentNodeSummary | null;
  home(sources: Sources): Pick<VeltraneHomeProps, 'bestNodeLatency' | 'manualPick'>;
  serverList(
    sources: Sources,
  ): Pick<
    VeltraneServerListProps,
    'nodes' | 'manualRegion' | 'connectedRegion' | 'latencyMap' | 'healthMap' | 'onSelect' | 'onSmartSelect'
  >;
  testedNodeId(sources: Sources): number | null;
  account(sources: Sources): Pick<VeltraneSettingsPageProps['member'], 'tier' | 'speed'>;
}
