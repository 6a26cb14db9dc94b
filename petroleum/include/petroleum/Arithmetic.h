// The arithmetic of the petroleum measurement tables of 1980 (API MPMS 11.1). The standard
// prescribes scaled integers with their roundings and truncations, so that every result is
// reproducible to the last digit: floating point in their place differs in the fifth.
//
//   rho     density, 0.01 kg/m³
//   dt      temperature difference, 0.1 °F or 0.01 °C (the functions that end in m, and vcfalt and
//           hydroa)
//   alpha   thermal expansion coefficient, 1e-7 per degree
//   vcf     volume correction factor, 1e-8
//
// The arguments must lie within the tables' limits: nothing here checks for overflow or zero.
#pragma once

#include <cstdint>

namespace petroleum {

using Scaled = std::int32_t;

/// a × b / 1e8; a half rounds upward.
Scaled mpyapi(Scaled a, Scaled b);
/// a × scale / b, truncated.
Scaled divapi(Scaled a, Scaled b, Scaled scale);

/// The factor from `dt` above the temperature that alpha refers to, down to that temperature.
Scaled vcfapi(Scaled alpha, Scaled dt);
Scaled vcfapim(Scaled alpha, Scaled dt);
/// The same down to a base that lies `dtBase` above that temperature.
Scaled vcfalt(Scaled alpha, Scaled dt, Scaled dtBase);

/// K0 / rho² + K1 / rho, with K0 in 1e-4 and K1 in 1e-5.
Scaled alfapi(Scaled rho, Scaled k0, Scaled k1);
/// Alpha of crude oils (a), refined products (b) and lubricating oils (d).
Scaled alfa(Scaled rho);
Scaled alfb(Scaled rho);
Scaled alfd(Scaled rho);
Scaled alfam(Scaled rho);
Scaled alfbm(Scaled rho);
Scaled alfdm(Scaled rho);

/// The density for a gravity in 0.1 °API, and for a relative density in 1e-4.
Scaled api2d(Scaled api);
Scaled relativeToDensity(Scaled relative);

/// A glass hydrometer's reading, corrected for the expansion of the glass.
Scaled hydro(Scaled dt, Scaled rho);
Scaled hydrom(Scaled dt, Scaled rho);
Scaled hydroa(Scaled dt, Scaled dtBase, Scaled rho);

} // namespace petroleum
