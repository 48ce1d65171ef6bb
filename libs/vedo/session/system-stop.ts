const UP = ['connected', 'started', 'connecting'];

/**
 * The system ends a tunnel by itself when another VPN takes over, and whoever measures through it must
 * stop at once. `forget` drops what the session knows of the tunnel.
 */
export function createSystemStopWatch(getStatus: () => Promise<string>, forget: () => void) {
  let ownCalls = 0;

  return {
    /** Such a call tells by itself what became of the tunnel, so the engine's word is passed over meanwhile. */
    own<Args extends unknown[], Answer>(call: (...args: Args) => Promise<Answer>) {
      return (...args: Args): Promise<Answer> => {
        ownCalls += 1;
        const ended = () => void (ownCalls -= 1);
        const answer = call(...args);
        answer.then(ended, ended);
        return answer;
      };
    },

    /** The word counts unless it comes late, when the next tunnel is up. */
    async noteStopped(): Promise<void> {
      if (ownCalls > 0) return;
      const isNextUp = UP.includes(await getStatus());
      if (!isNextUp && ownCalls === 0) forget();
    },
  };
}
