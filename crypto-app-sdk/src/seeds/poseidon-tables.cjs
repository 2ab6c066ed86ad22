// Each table takes some 15 ms to load, so it waits for its first use.
module.exports = [
  () => require('poseidon-lite/poseidon1').poseidon1,
  () => require('poseidon-lite/poseidon2').poseidon2,
  () => require('poseidon-lite/poseidon3').poseidon3,
  () => require('poseidon-lite/poseidon4').poseidon4,
  () => require('poseidon-lite/poseidon5').poseidon5,
  () => require('poseidon-lite/poseidon6').poseidon6,
  () => require('poseidon-lite/poseidon7').poseidon7,
  () => require('poseidon-lite/poseidon8').poseidon8,
  () => require('poseidon-lite/poseidon9').poseidon9,
  () => require('poseidon-lite/poseidon10').poseidon10,
  () => require('poseidon-lite/poseidon11').poseidon11,
  () => require('poseidon-lite/poseidon12').poseidon12,
  () => require('poseidon-lite/poseidon13').poseidon13,
  () => require('poseidon-lite/poseidon14').poseidon14,
  () => require('poseidon-lite/poseidon15').poseidon15,
  () => require('poseidon-lite/poseidon16').poseidon16,
]
