/*
 * Types the table through which the stories of the dashboard reach one another. Each story's entry
 * is whatever its factory returns, so a method added to a factory's result can be called from
 * other stories without a change here. The imports are for types alone and vanish at run time, so
 * stories that call each other do not load each other through this table.
 */
import type { closeStory } from './close';
import type { connectStory } from './connect';
import type { denialStory } from './denial';
import type { diagnoseStory } from './diagnose';
import type { followStory } from './follow';
import type { helpStory } from './help';
import type { legacyStory } from './legacy';
import type { noticesStory } from './legacy/notices';
import type { rowsStory } from './legacy/rows';
import type { Lane } from './lane';
import type { nodesStory } from './nodes';
import type { planStory } from './plan';
import type { recoverStory } from './recover';
import type { switchStory } from './switch';
import type { ticketStory } from './ticket';
import type { viewStory } from './view';

/** What one story may ask of another, and the screen of any; by the story's folder. */
export interface DashboardActions {
  close: ReturnType<typeof closeStory>;
  connect: ReturnType<typeof connectStory>;
  denial: ReturnType<typeof denialStory>;
  diagnose: ReturnType<typeof diagnoseStory>;
  follow: ReturnType<typeof followStory>;
  help: ReturnType<typeof helpStory>;
  nodes: ReturnType<typeof nodesStory>;
  plan: ReturnType<typeof planStory>;
  recover: ReturnType<typeof recoverStory>;
  switch: ReturnType<typeof switchStory>;
  ticket: ReturnType<typeof ticketStory>;
  view: ReturnType<typeof viewStory>;

  /**
   * Typed directly, not from a factory's result.
   */
  lane: Lane;
  legacy: ReturnType<typeof legacyStory>;
  notices: ReturnType<typeof noticesStory>;
  rows: ReturnType<typeof rowsStory>;
}
