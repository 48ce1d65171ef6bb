import { StyleSheet } from 'react-native';

import { BrandColors, SharedStyles } from '@/components/theme';
import { Icon } from '@/components/ui';

import { type IpProps, IpReading } from './IpReading';
import { ProtectionBadge } from './ProtectionBadge';

/** The address as a card of its own. */
export function IpCard(props: IpProps) {
  const { isConnected } = props;
  const color = isConnected ? BrandColors.connected : BrandColors.textMuted;
  return (
    <IpReading
      {...props}
      end={<ProtectionBadge protection={isConnected ? 'protected' : 'exposed'} />}
      start={<Icon color={color} name={isConnected ? 'lock' : 'language'} size={22} />}
      style={[SharedStyles.card, isConnected && styles.edge]}
    />
  );
}

const styles = StyleSheet.create({ edge: { borderLeftWidth: 4, borderLeftColor: BrandColors.connected } });
