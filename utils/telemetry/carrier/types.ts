/** One subscription (SIM) of the device. */
export interface CarrierEntry {
  serviceId?: string;
  carrierName?: string;
  mobileCountryCode?: string;
  mobileNetworkCode?: string;
  mccMnc?: string;
  carrierSlug?: string;
  isoCountryCode?: string;
  allowsVOIP?: boolean;
}

/** The device, its SIM and the mobile network it is on, as far as the native part knows them. */
export interface CarrierInfo {
  platform: string;
  queriedAt: number;
  manufacturer?: string;
  brand?: string;
  model?: string;
  systemVersion?: string;
  networkOperator?: string;
  simOperator?: string;
  networkOperatorName?: string;
  simOperatorName?: string;
  networkCountryIso?: string;
  simCountryIso?: string;
  phoneType?: string;
  simState?: string;
  dataNetworkType?: string;
  carrierSlug?: string;
  /** Why the reading failed or is partial. */
  error?: string;
  sdkInt?: number;
  deprecated?: boolean;
  carrierCount?: number;
  carriers?: CarrierEntry[];
  radioTypes?: Record<string, string>;
}

export interface CarrierSnapshot {
  info: CarrierInfo;
  /** When the call that made the reading began. */
  at: number;
}
