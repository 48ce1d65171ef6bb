import { useEffect, useState } from 'react';
import { PublicIpReading, type PublicIpState } from '@/utils/probes/public-ip';

/** The address that the internet sees this phone under: that of the tunnel's exit while it is up. */
export function usePublicIP(connected: boolean): PublicIpState & Pick<PublicIpReading, 'forget' | 'refetch' | 'refetchOnce'> {
  const [reading] = useState(() => new PublicIpReading((state) => setState(state)));
  const [state, setState] = useState(reading.getState);
  useEffect(() => reading.follow(connected), [reading, connected]);
  useEffect(() => () => reading.stop(), [reading]);
  const { forget, refetch, refetchOnce } = reading;
  return { ...state, forget, refetch, refetchOnce };
}
