import { vedo } from '@/utils/tunnel/engine';
import type { Flow } from '../context';

/** What the engine tells of a member's tunnel while it runs. */
export const memberHandlersFlow: Flow<'installMemberHandlers' | 'removeMemberHandlers'> = ({ held, actions }) => ({
  installMemberHandlers() {
    if (!held.isMounted) return;
    const engine = vedo();
    engine.setMemberStaleTicketHandler(() => void actions.performMemberTicketRefresh('invalid'));
    engine.setMemberGeFallthroughHandler(
      async () => (await actions.performMemberTicketRefresh('ge_fallthrough', { bypassThrottle: true })) === true,
    );
    engine.setMemberAuthzDeniedHandler((event) => actions.handleMemberAuthzDenied(event));
    actions.registerMemberRtLineHandler();
  },

  removeMemberHandlers() {
    const engine = vedo();
    engine.setMemberStaleTicketHandler(null);
    engine.setMemberGeFallthroughHandler(null);
    engine.setMemberAuthzDeniedHandler(null);
    actions.unregisterMemberRtLineHandler();
  },
});
